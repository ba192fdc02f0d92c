# Read whenever a package is made. Each has a higher version than those before it, since APT installs no other.
string(TIMESTAMP CPACK_DEBIAN_PACKAGE_RELEASE "%Y%m%d.%H%M%S" UTC)

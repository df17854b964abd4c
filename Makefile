# The commands of README.md, one for whoever changes the I2P transport, and one for whoever changes how people find
# one another. The build itself is CMake's.
.PHONY: run try window test test-i2p test-long

run:
	@tools/run.sh

try:
	@tools/screen.sh
	@tools/setup.sh
	@tools/build.sh release orvexd orvexgui orvex-router
	@tools/try.sh build/release/bin

window:
	@tools/screen.sh
	@tools/setup.sh
	@tools/build.sh release orvexgui
	@tools/window.sh build/release/bin

test:
	@tools/test.sh

test-i2p:
	@tools/test-i2p.sh

test-long:
	@tools/test-long.sh

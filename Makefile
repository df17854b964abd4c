# The two commands of README.md, and one for whoever changes the I2P transport. The build itself is CMake's.
.PHONY: run test test-i2p

run:
	@tools/run.sh

test:
	@tools/test.sh

test-i2p:
	@tools/test-i2p.sh

# The two commands of README.md. The build itself is CMake's.
.PHONY: run test

run:
	@tools/run.sh

test:
	@tools/test.sh

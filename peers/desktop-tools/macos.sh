#!/bin/sh
# Starts the stand-ins for the programs of macOS that an update needs: "OPERATION PROGRAM ARGUMENT…".
program=$(basename "$2")
shift 2
PATH="$(dirname "$0")/macos:$PATH" exec "$program" "$@"

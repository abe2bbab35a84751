#!/bin/sh
# Stands in for the programs of macOS that an update needs: "OPERATION PROGRAM ARGUMENT…".
shift
case "$1" in
  # ditto -x -k ARCHIVE FOLDER
  */ditto) mkdir -p "$5/New.app/Contents" && cp "$4" "$5/New.app/Contents/archive" ;;
  */codesign) if [ "$2" = --display ]; then echo 'designated => anchor apple'; fi ;;
  /bin/sh) exec "$@" ;;
esac

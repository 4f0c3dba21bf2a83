#!/usr/bin/env bash
# Installs a build into a scratch folder and uses it from there, as a user would: install_test.sh BUILD_FOLDER
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install "$1" --prefix "$prefix"
PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name tessel.pc)")
export PKG_CONFIG_PATH
read -ra flags < <(pkg-config --cflags --libs tessel)
cc -std=c99 -pthread "$here/user_program.c" "${flags[@]}" -o "$prefix/program"

said=$(LD_LIBRARY_PATH=$(pkg-config --variable=libdir tessel) "$prefix/program" effects "$here/../../examples/recording.mp4") || true
echo "$said"
[ "$said" = "a view of 1280x720" ]

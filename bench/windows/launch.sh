#!/bin/sh
# Starts the Windows package that $INSTALLATION names, and lives as long as its programs.
unset NODE_CHANNEL_FD NODE_CHANNEL_SERIALIZATION_MODE
cd "$INSTALLATION" || exit
wine cmd /d /c kivostrell.cmd "$@" >/dev/null 2>&1 </dev/null
exec wineserver --wait

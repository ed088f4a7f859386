#!/bin/sh
# Finishes an update whose hand-off has failed. See direct-fallback.ts.
set -u
parent=${1:-} shipit=${2:-} label=${3:-} state=${4:-} bundle=${5:-} target=${6:-}
exec >>"${7:-/tmp/kivostrell-shipit-fallback.log}" 2>&1

log() { echo "[fallback] $1"; }
stop() { log "$1"; exit 0; }

log "armed parent=$parent target=$target"
if [ -n "$parent" ] && [ "$parent" != 0 ]; then
  tries=0
  while kill -0 "$parent" 2>/dev/null; do
    tries=$((tries + 1))
    [ "$tries" -ge 1200 ] && stop "parent still alive after 120s; abort"
    sleep 0.1
  done
else
  log "no parent wait requested"
fi

# The hand-off gets the first chance.
sleep 8
current=$(/usr/libexec/PlistBuddy -c "Print :CFBundleShortVersionString" \
  "$bundle/Contents/Info.plist" 2>/dev/null) || current=
[ -n "$target" ] && [ "$current" = "$target" ] && stop "already updated to $target; exit"

tries=0
while [ ! -f "$state" ] && [ "$tries" -lt 100 ]; do
  tries=$((tries + 1))
  sleep 0.2
done
[ -f "$shipit" ] && [ -x "$shipit" ] || stop "ShipIt missing or not executable: $shipit"
[ -f "$state" ] || stop "ShipIt state missing: $state"

log "native handoff did not update (current=${current:-unknown}); running ShipIt directly"
"$shipit" "$label" "$state"
status=$?
log "ShipIt exited status=$status"
exit "$status"

@echo off
"%~dp0bin\node.exe" --env-file="%~dp0release.env" --report-exclude-env --report-exclude-network "%~dp0main\launch.mjs" %*

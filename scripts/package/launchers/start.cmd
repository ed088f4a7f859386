@echo off
rem Detached from this console, because closing its window would end the program.
"%~dp0bin\node.exe" -e "child_process.spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore' }).unref()" -- --env-file="%~dp0release.env" --report-exclude-env --report-exclude-network "%~dp0main\launch.mjs" %*

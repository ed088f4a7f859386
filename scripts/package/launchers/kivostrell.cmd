@echo off
rem Starts the installed version of KivoStrell. Updates never replace this file.
setlocal
for /f "usebackq" %%v in ("%~dp0current") do set "KIVOSTRELL_VERSION=%%v"
"%~dp0versions\%KIVOSTRELL_VERSION%\start.cmd" %*

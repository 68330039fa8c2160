; The launcher of a Windows release. It hides the console window that Node would otherwise open.
Unicode true
Name "${NAME}"
Icon "${ICON}"
OutFile "${OUTPUT}"
RequestExecutionLevel user
SilentInstall silent

!include FileFunc.nsh

Section
  ${GetParameters} $0
  ExecShell "open" "$EXEDIR\runtime\node.exe" '"$EXEDIR\app\launch.js" $0' SW_HIDE
SectionEnd

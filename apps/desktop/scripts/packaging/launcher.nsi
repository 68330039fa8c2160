; The launcher of a Windows release. Node is a console program: started from here, its console stays hidden.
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

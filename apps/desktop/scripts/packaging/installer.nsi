; Installs the application for one user, without administrator rights. Does not change the user's own files, and does
; not end running programs.
Unicode true
Name "${NAME}"
Icon "${ICON}"
UninstallIcon "${ICON}"
OutFile "${OUTPUT}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\${ID}"
LoadLanguageFile "${NSISDIR}\Contrib\Language files\Japanese.nlf"
AutoCloseWindow true

!define LAUNCHER "$INSTDIR\${ID}.exe"
!define LISTING "Software\Microsoft\Windows\CurrentVersion\Uninstall\${ID}"

Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

; Deletes only the files that the installer has created. Asks the user to quit the application first, because Windows
; cannot delete a running program.
!macro RemoveRelease
  retry:
    Delete "$INSTDIR\runtime\node.exe"
    IfFileExists "$INSTDIR\runtime\node.exe" 0 stopped
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "${NAME} を終了してから、再試行してください。" /SD IDCANCEL IDRETRY retry
    Abort
  stopped:
    IfFileExists "$INSTDIR\app\release.json" 0 +2
    RMDir /r "$INSTDIR\app"
    RMDir "$INSTDIR\runtime"
    Delete "${LAUNCHER}"
!macroend

Section
  !insertmacro RemoveRelease
  SetOutPath "$INSTDIR"
  File /r "${FILES}"
  WriteUninstaller "$INSTDIR\uninstall.exe"
  CreateShortcut "$SMPROGRAMS\${NAME}.lnk" "${LAUNCHER}"

  WriteRegStr HKCU "Software\Classes\${SCHEME}" "" "URL:${NAME}"
  WriteRegStr HKCU "Software\Classes\${SCHEME}" "URL Protocol" ""
  WriteRegStr HKCU "Software\Classes\${SCHEME}\shell\open\command" "" '"${LAUNCHER}" "%1"'

  WriteRegStr HKCU "${LISTING}" "DisplayName" "${NAME}"
  WriteRegStr HKCU "${LISTING}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${LISTING}" "DisplayIcon" "${LAUNCHER}"
  WriteRegStr HKCU "${LISTING}" "UninstallString" '"$INSTDIR\uninstall.exe"'

  IfSilent +2
  Exec '"${LAUNCHER}"'
SectionEnd

Section Uninstall
  !insertmacro RemoveRelease
  Delete "$INSTDIR\uninstall.exe"
  RMDir "$INSTDIR"
  Delete "$SMPROGRAMS\${NAME}.lnk"
  DeleteRegKey HKCU "Software\Classes\${SCHEME}"
  DeleteRegKey HKCU "${LISTING}"
  DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "${ID}"
SectionEnd

/*
 * Writes a small script named `soffice` or `soffice.cmd` into the app's program folder. The script
 * copies the profile template to a temporary folder, runs the real LibreOffice on that copy,
 * deletes it and passes on the exit code. The paths are fixed when the script is written, so
 * another office needs another call of `linkSoffice`.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import type { OfficeInstall } from './office-install.ts'

type Wrapped = Pick<OfficeInstall, 'profileTemplate' | 'soffice'>

/** The `soffice` that scripts find by name. It gives each run its own profile. */
export function sofficeWrapper(office: Wrapped, platform: NodeJS.Platform = process.platform): { name: string; text: string } {
  return platform === 'win32' ? { name: 'soffice.cmd', text: batchText(office) } : { name: 'soffice', text: scriptText(office) }
}

/**
 * A caller that names a profile itself gets LibreOffice directly, by `exec`. Otherwise the shell
 * has to stay alive to delete the copy, so the second start has no `exec`. Errors of `cp` are
 * ignored, and the run goes on with what was copied.
 */
const scriptText = ({ profileTemplate, soffice }: Wrapped) =>
  [
    '#!/bin/sh',
    'for arg in "$@"; do',
    `  case "$arg" in -env:UserInstallation=*) exec ${shellQuoted(soffice)} "$@" ;; esac`,
    'done',
    'profile=$(mktemp -d "${TMPDIR:-/tmp}/office-profile.XXXXXX") || exit 1',
    `cp -R ${shellQuoted(`${profileTemplate}/.`)} "$profile/" 2>/dev/null`,
    `${shellQuoted(soffice)} "-env:UserInstallation=file://$profile" "$@"`,
    'status=$?',
    'rm -rf "$profile"',
    'exit "$status"',
    '',
  ].join('\n')

/** A percent sign would start a variable. */
const literal = (text: string) => text.replaceAll('%', '%%')

const batchText = ({ profileTemplate, soffice }: Wrapped) =>
  [
    '@ECHO OFF',
    'SETLOCAL',
    'SET "OFFICE_PROFILE=%TEMP%\\office-profile-%RANDOM%%RANDOM%"',
    `XCOPY /E /I /Q /Y "${literal(profileTemplate)}" "%OFFICE_PROFILE%" >NUL`,
    'SET "OFFICE_PROFILE_URL=%OFFICE_PROFILE:\\=/%"',
    `"${literal(soffice)}" "-env:UserInstallation=file:///%OFFICE_PROFILE_URL%" %*`,
    'SET "OFFICE_STATUS=%ERRORLEVEL%"',
    'RMDIR /S /Q "%OFFICE_PROFILE%"',
    'EXIT /B %OFFICE_STATUS%',
    '',
  ].join('\r\n')

/** Puts the wrapper among the app's own programs. If that fails, callers continue without it. */
export function linkSoffice(office: OfficeInstall): void {
  const { bin } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const { name, text } = sofficeWrapper(office)
  mkdirSync(bin, { recursive: true })
  replaceOwnFileSync(path.join(bin, name), text, { mode: 0o755, flush: false })
}

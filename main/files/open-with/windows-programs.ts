import path from 'node:path'
import { z } from 'zod'
import { HELPER, printed, printedJson, storeFileOpenIcon } from './helper-output.ts'
import type { AssociatedProgram, Opened, SystemPrograms, SystemProgramsServices } from './system-programs.ts'

type Services = Pick<SystemProgramsServices, 'environment' | 'run' | 'storeIcon'>

/** The script gets its input in this variable. A file's name can contain anything, so it must never become part of the script. */
const ASSOCIATION = 'TESSELWICK_ASSOCIATION'

/** Uses the shell's own lookup. Unlike the plain registry values, it knows which programs took over from others. */
const ASSOCIATION_SCRIPT = `$ErrorActionPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -Namespace TesselwickShell -Name Assoc -MemberDefinition '
[DllImport("Shlwapi.dll", CharSet = CharSet.Unicode)]
public static extern uint AssocQueryString(uint flags, uint what, string association, string verb, System.Text.StringBuilder answer, ref uint length);'
function Ask($what) {
  $length = [uint32]1024
  $answer = New-Object Text.StringBuilder 1024
  if ([TesselwickShell.Assoc]::AssocQueryString(0, $what, $env:${ASSOCIATION}, 'open', $answer, [ref]$length) -eq 0) { $answer.ToString() }
}
$exePath = Ask 2
if (-not $exePath -or -not (Test-Path -LiteralPath $exePath)) { exit 0 }
$appName = Ask 4
if (-not $appName) { $appName = (Get-Item -LiteralPath $exePath).VersionInfo.FileDescription }
if (-not $appName) { $appName = [IO.Path]::GetFileNameWithoutExtension($exePath) }
Add-Type -AssemblyName System.Drawing
$png = New-Object IO.MemoryStream
[Drawing.Icon]::ExtractAssociatedIcon($exePath).ToBitmap().Save($png, [Drawing.Imaging.ImageFormat]::Png)
ConvertTo-Json -Compress @{ appName = "$appName"; exePath = "$exePath"; iconBase64 = [Convert]::ToBase64String($png.ToArray()) }
exit 0`

const AnswerSchema = z.object({ appName: z.string(), exePath: z.string(), iconBase64: z.string().nullish() })

export const createWindowsPrograms = (services: Services): SystemPrograms => ({
  associated: async (opened) => {
    const association = associationOf(opened)
    return association ? resolveAssociation(association, services) : null
  },
})

/** The program for an extension such as ".txt", a scheme such as "https", or "Directory". */
async function resolveAssociation(association: string, services: Services): Promise<AssociatedProgram | null> {
  const env = { ...services.environment, [ASSOCIATION]: association }
  const outcome = await services.run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', ASSOCIATION_SCRIPT], {
    ...HELPER,
    env,
  })
  if (!printed(outcome)) return null
  const { appName, exePath, iconBase64 } = printedJson(outcome, AnswerSchema)
  return {
    appName: win32AppName(appName, exePath),
    appPath: exePath,
    bundleId: null,
    iconUrl: await storeFileOpenIcon(iconBase64 ?? '', services),
  }
}

function associationOf(opened: Opened): string {
  if ('scheme' in opened) return opened.scheme
  return opened.isFolder ? 'Directory' : path.win32.extname(opened.path).toLowerCase()
}

/** Some programs give the name of their file as their own, or a reference to where their name is stored. */
function win32AppName(friendlyName: string, exePath: string): string {
  const name = friendlyName.trim().replace(/\.exe$/i, '')
  return name && !name.startsWith('@') ? name : path.win32.basename(exePath).replace(/\.exe$/i, '')
}

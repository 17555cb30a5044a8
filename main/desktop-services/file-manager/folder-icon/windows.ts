import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { makeFile, stateOfFile } from './own-files.ts'
import { folderPicture, PICTURE_WIDTH } from './pictures.ts'

const ICON_NAME = '.tesselwick-folder.ico'
const DESKTOP_INI = Buffer.from(`[.ShellClassInfo]\r\nIconResource=${ICON_NAME},0\r\n`)
const ATTRIB_TIMEOUT_MS = 5000
const REFRESH_TIMEOUT_MS = 10_000

/** Explorer reads a folder's icon from its `desktop.ini`. If the app didn't write that file, it belongs to the person and stays. */
export async function applyWindowsFolderIcon(folder: string, { run }: { run: RunProgram }): Promise<void> {
  const [settings, icon] = [path.join(folder, 'desktop.ini'), path.join(folder, ICON_NAME)]
  const found = await stateOfFile(settings, DESKTOP_INI)
  if (found === 'foreign') return
  if ((await makeFile(icon, iconOf(folderPicture('win32')))) === 'foreign') return
  if (found === 'absent' && (await makeFile(settings, DESKTOP_INI)) !== 'made') return

  const marks = [
    ['+h', icon],
    ['+h', '+s', settings],
    // Explorer reads the file only if the folder has this attribute. The folder stays writable.
    ['+r', folder],
  ]
  for (const mark of marks) await succeed(run('attrib.exe', mark, { timeoutMs: ATTRIB_TIMEOUT_MS }))
  await succeed(
    run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', '-'], {
      input: refreshScript(folder),
      timeoutMs: REFRESH_TIMEOUT_MS,
    }),
  )
}

async function succeed(running: ReturnType<RunProgram>) {
  const { code, stderr } = await running
  if (code !== 0) throw new Error(stderr.trim() || `Marking the folder ended with ${code}`)
}

/**
 * Tells Explorer that the folder has changed, and waits until it knows. The path is passed as base64, so that no character in it can end
 * the string.
 */
const refreshScript = (
  folder: string,
) => `$folder = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(folder).toString('base64')}'))
$shell = Add-Type -PassThru -Namespace Tesselwick -Name Shell -MemberDefinition '[DllImport("shell32.dll", CharSet = CharSet.Unicode)] public static extern void SHChangeNotify(int what, uint flags, string item, IntPtr other);'
$shell::SHChangeNotify(0x2000, 0x1005, $folder, [IntPtr]::Zero)
`

/** Builds an icon file with one picture: header, directory entry and picture. */
function iconOf(png: Uint8Array): Uint8Array {
  const head = Buffer.alloc(22)
  head.writeUInt16LE(1, 2) // The type: an icon.
  head.writeUInt16LE(1, 4) // The number of pictures.
  head.writeUInt8(PICTURE_WIDTH % 256, 6)
  head.writeUInt8(PICTURE_WIDTH % 256, 7)
  head.writeUInt16LE(1, 10)
  head.writeUInt16LE(32, 12) // Bits per pixel.
  head.writeUInt32LE(png.length, 14)
  head.writeUInt32LE(head.length, 18)
  return Buffer.concat([head, png])
}

import { mkdir, mkdtemp, readdir, rmdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { programOutput, runTool, systemRun, UNPACK_TIMEOUT_MS } from '../../releases/system-tool.ts'

const HDIUTIL = '/usr/bin/hdiutil'

/** Copies the app out of a disk image for macOS. */
export async function unpackDmg(image: string, destination: string, run = systemRun): Promise<void> {
  const volume = await mkdtemp(path.join(os.tmpdir(), 'office-dmg-'))
  try {
    await runTool(run, HDIUTIL, ['attach', '-nobrowse', '-readonly', '-noautoopen', '-noverify', '-mountpoint', volume, image])
    const app = (await readdir(volume)).find((name) => name.endsWith('.app'))
    if (!app) throw new Error('the disk image has no app in it')
    await mkdir(destination, { recursive: true })
    // Without the `.app` ending. Otherwise macOS would add LibreOffice to every "Open With" menu and notify the person.
    await runTool(run, '/usr/bin/ditto', [path.join(volume, app), path.join(destination, path.basename(app, '.app'))])
  } finally {
    await run(HDIUTIL, ['detach', volume, '-force', '-quiet'], { timeoutMs: UNPACK_TIMEOUT_MS })
    // Removes only an empty folder. If the image couldn't be detached, it is still there.
    await rmdir(volume).catch(() => {})
  }
}

/** The Document Foundation's signature, as a requirement for `codesign`. */
const tdfSignatureRequirement = '=anchor apple generic and certificate leaf[subject.OU] = "7P5S3ZLCN7"'

/** Why an app isn't an intact copy signed by The Document Foundation; undefined if it is. */
export async function macSignatureProblem(app: string, run = systemRun): Promise<string | undefined> {
  const args = ['--verify', '--deep', '--strict', `-R${tdfSignatureRequirement}`, app]
  const outcome = await run('/usr/bin/codesign', args, { timeoutMs: UNPACK_TIMEOUT_MS })
  return outcome.code === 0 ? undefined : programOutput(outcome) || 'codesign refused the app'
}

import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { tryToRemoveFolder } from '../build-once.ts'
import { launchNative } from '../../shell/launch/launch-native.ts'
import { readToEnd } from '../../shell/launch/run-native.ts'
import { appNativeReach } from '../../shell/sandbox/wrap.ts'

type HeldRun = { program: string; args: readonly string[]; folder: string; timeoutMs: number }

/** Runs LibreOffice for the app itself and captures its output. It can change only one folder. */
export async function runHeld({ args, folder, program, timeoutMs }: HeldRun): Promise<{ exitCode: number | undefined; output: string }> {
  const temporary = path.join(folder, '.tmp')
  await mkdir(temporary, { recursive: true })
  try {
    // LibreOffice creates a pipe in /tmp, whatever TMPDIR says. A second instance finds the first one through it.
    const reach = appNativeReach([folder, ...(process.platform === 'linux' ? ['/tmp'] : [])])
    const started = await launchNative({
      program,
      args,
      cwd: folder,
      env: { TEMP: temporary, TMP: temporary, TMPDIR: temporary },
      reach: reach ?? null,
      stdout: 'read',
      stderr: 'with-stdout',
      signal: AbortSignal.timeout(timeoutMs),
    })
    const { end, stdout } = await readToEnd(started, { isShown: false })
    return { exitCode: end.exitCode, output: stdout.bytes.toString('utf8') || (end.shortMessage ?? '') }
  } finally {
    await tryToRemoveFolder(temporary)
  }
}

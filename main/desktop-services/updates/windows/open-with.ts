import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { handOverFolder } from '../../../base/files/hand-over-folder.ts'
import { WINDOWS_EXTENSIONS, WINDOWS_PROG_ID } from './settings.ts'

const CLASSES = String.raw`HKEY_CURRENT_USER\Software\Classes`
const quoted = (text: string) => `"${text.replace(/[\\"]/g, String.raw`\$&`)}"`
const commandOf = (executable: string) => `"${executable}" "%1"`

/** The text of a registry file that adds the app to Explorer's Open With menu, or removes it. */
export function openWithRegistryFile(executable: string, extensions: readonly string[], remove = false): string {
  const [ownClass, application] = [`${CLASSES}\\${WINDOWS_PROG_ID}`, `${CLASSES}\\Applications\\${path.win32.basename(executable)}`]
  const listOf = (extension: string) => `${CLASSES}\\.${extension}\\OpenWithProgids`
  const opens = [`@=${quoted(commandOf(executable))}`]
  const sections: [string, string[]][] = remove
    ? [
        ...extensions.map((extension): [string, string[]] => [listOf(extension), [`${quoted(WINDOWS_PROG_ID)}=-`]]),
        [`-${ownClass}`, []],
        [`-${application}`, []],
      ]
    : [
        [ownClass, [`@=${quoted('Tesselwick file')}`]],
        [`${ownClass}\\DefaultIcon`, [`@=${quoted(`${executable},0`)}`]],
        [`${ownClass}\\shell\\open\\command`, opens],
        [`${application}\\shell\\open\\command`, opens],
        [`${application}\\SupportedTypes`, extensions.map((extension) => `${quoted(`.${extension}`)}=""`)],
        ...extensions.map((extension): [string, string[]] => [listOf(extension), [`${quoted(WINDOWS_PROG_ID)}=hex(0):`]]),
      ]
  const lines = ['Windows Registry Editor Version 5.00', '', ...sections.flatMap(([key, values]) => [`[${key}]`, ...values, ''])]
  return lines.join('\r\n')
}

export async function importRegistryFile(text: string, run: RunProgram): Promise<void> {
  const folder = await handOverFolder()
  try {
    const file = path.join(folder, 'open-with.reg')
    await writeFile(file, `\uFEFF${text}`, 'utf16le')
    const { code, stderr } = await run('reg', ['import', file], { timeoutMs: 20_000 })
    if (code !== 0) throw new Error(`reg import exited ${code}: ${stderr.trim()}`)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The command that Open With currently runs for the app's files. */
export async function registeredOpenWithCommand(run: RunProgram): Promise<string | undefined> {
  const key = `${CLASSES.replace('HKEY_CURRENT_USER', 'HKCU')}\\${WINDOWS_PROG_ID}\\shell\\open\\command`
  const { code, stdout } = await run('reg', ['query', key, '/ve'], { timeoutMs: 10_000 })
  // The value's name is translated to the person's language, so match its type.
  return code === 0 ? /\sREG_SZ\s+(.*\S)/.exec(stdout)?.[1] : undefined
}

/**
 * Repairs the Open With registration. An installation that was moved, or another copy, may have left it pointing to a program that no
 * longer exists.
 */
export async function settleOpenWith(executable: string, run: RunProgram): Promise<void> {
  if ((await registeredOpenWithCommand(run)) === commandOf(executable)) return
  await importRegistryFile(openWithRegistryFile(executable, WINDOWS_EXTENSIONS), run)
}

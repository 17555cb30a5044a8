import { statSync } from 'node:fs'

const SETUID = 0o4000

/** Whether a program runs as another user than the one who starts it. */
export function isSetuidProgram(file: string): boolean {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats !== undefined && (stats.mode & SETUID) !== 0 && stats.uid !== process.getuid?.()
}

/** What lists processes where the system's own listers may not run. */
export const PROCESS_LISTER_ADVICE: Partial<Record<string, string>> = {
  ps: 'Run `ps` as a shell command of its own; a program or a script can’t start it.',
  top: 'Run `top -l 1` as a shell command of its own; a program or a script can’t start it.',
}

const BATCH_FILE = /\.(?:bat|cmd)$/i
export const isBatchFile = (hostPath: string) => BATCH_FILE.test(hostPath)

/**
 * The arguments with which Windows' command interpreter runs a batch file. It reads the whole line before the batch
 * file does: in quotes it still expands `%NAME%` and ends at a line break, for which it has no spelling.
 */
export function batchFileArgs(file: string, args: readonly string[]): string[] {
  const unsafe = [file, ...args].find((word) => /[\r\n%!\0]/.test(word))
  if (unsafe !== undefined)
    throw new Error(`A batch file can't be given ${JSON.stringify(unsafe)}: Windows would read its line breaks, "%" or "!" as commands.`)
  const quoted = [file, ...args].map((word) => `"${word.replaceAll('"', '""').replace(/\\+$/, '$&$&')}"`)
  return ['/d', '/s', '/v:off', '/c', `"${quoted.join(' ')}"`]
}

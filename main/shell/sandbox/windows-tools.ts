import path from 'node:path'

/**
 * The full path of one of Windows' own programs. By name alone, another program on the PATH or in the working folder might be found first.
 */
export function windowsTool(name: string, environment: Record<string, string | undefined> = process.env): string {
  return path.win32.join(environment['SystemRoot'] ?? 'C:\\Windows', 'System32', name)
}

/** Finds a number in what `reg.exe query` prints for a value. */
export function registryNumber(printed: string, value: string): number | undefined {
  const line = printed.split(/\r?\n/).find((each) => each.trimStart().toLowerCase().startsWith(`${value.toLowerCase()} `))
  const [, digits] = /\bREG_DWORD\s+0x([\da-f]+)\s*$/i.exec(line ?? '') ?? []
  return digits === undefined ? undefined : Number.parseInt(digits, 16)
}

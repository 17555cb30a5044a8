import path from 'node:path'

/** One of Windows' own programs by its whole path: the PATH, and the folder that a process runs in, may name another one first. */
export function windowsTool(name: string, environment: Record<string, string | undefined> = process.env): string {
  return path.win32.join(environment['SystemRoot'] ?? 'C:\\Windows', 'System32', name)
}

/** A number in what `reg.exe query` prints for a value. */
export function registryNumber(printed: string, value: string): number | undefined {
  const line = printed.split(/\r?\n/).find((each) => each.trimStart().toLowerCase().startsWith(`${value.toLowerCase()} `))
  const [, digits] = /\bREG_DWORD\s+0x([\da-f]+)\s*$/i.exec(line ?? '') ?? []
  return digits === undefined ? undefined : Number.parseInt(digits, 16)
}

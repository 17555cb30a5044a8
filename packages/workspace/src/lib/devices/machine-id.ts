import { readFile } from 'node:fs/promises'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'

export type MachineIdReading = { kind: 'read'; id: string } | { kind: 'unreadable'; why: string }

type MachineIdSources = {
  platform?: NodeJS.Platform
  run: RunProgram
  readText?: (file: string) => Promise<string>
}

const TIMEOUT_MS = 5000
/** The second is the older location, and the only one on some systems. */
const LINUX_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id']

/** The operating system's id for this computer. Never rejects. */
export async function readMachineId(sources: MachineIdSources): Promise<MachineIdReading> {
  const { platform = process.platform, run } = sources
  try {
    if (platform === 'darwin') {
      const text = await outputOf(run, 'ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'])
      return reading(/"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(text)?.[1], 'ioreg named no IOPlatformUUID')
    }
    if (platform === 'win32') {
      const text = await outputOf(run, 'reg', ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid'])
      return reading(/MachineGuid\s+REG_SZ\s+(\S+)/.exec(text)?.[1], 'the registry named no MachineGuid')
    }
    if (platform === 'linux') return await readLinuxId(sources)
    return { kind: 'unreadable', why: `${platform} has no machine id this reads` }
  } catch (error) {
    return { kind: 'unreadable', why: messageOf(error) }
  }
}

async function readLinuxId({ readText = (file) => readFile(file, 'utf8') }: Pick<MachineIdSources, 'readText'>): Promise<MachineIdReading> {
  const failures: string[] = []
  for (const file of LINUX_FILES) {
    try {
      const id = (await readText(file)).trim()
      if (id) return { kind: 'read', id }
      failures.push(`${file} is empty`)
    } catch (error) {
      failures.push(messageOf(error))
    }
  }
  return { kind: 'unreadable', why: failures.join('; ') }
}

async function outputOf(run: RunProgram, program: string, args: string[]) {
  const { code, stdout, stderr, timedOut } = await run(program, args, { timeoutMs: TIMEOUT_MS })
  if (code !== 0) throw new Error(timedOut ? `${program} took too long` : `${program} failed: ${stderr.trim() || `code ${code}`}`)
  return stdout
}

const reading = (id: string | undefined, why: string): MachineIdReading => (id ? { kind: 'read', id } : { kind: 'unreadable', why })

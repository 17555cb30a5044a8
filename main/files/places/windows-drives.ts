import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'

type DriveFacts = {
  kind: 'fixed' | 'network' | 'optical' | 'ram' | 'removable' | 'unknown'
  label: string
  /** For example "C:". */
  letter: string
  /** The network share behind a mapped drive, such as \\server\share. */
  share?: string
}

const NAME_OF_KIND = {
  fixed: 'Local Disk',
  network: 'Network Drive',
  optical: 'DVD Drive',
  ram: 'RAM Disk',
  removable: 'USB Drive',
  unknown: 'Local Disk',
} as const

/** The name of a drive in File Explorer. */
export function windowsDriveName({ kind, label, letter, share }: DriveFacts): string {
  const parts = share?.startsWith('\\\\') ? share.replace(/\\+$/, '').split('\\') : []
  const last = parts.at(-1)
  if (kind === 'network' && parts.length > 3 && last) return `${last} (${parts.slice(0, -1).join('\\')}) (${letter})`
  return `${label.trim() || NAME_OF_KIND[kind]} (${letter})`
}

/** Windows' own numbers for them. */
const DRIVE_KINDS = new Map<unknown, DriveFacts['kind']>([
  [2, 'removable'],
  [3, 'fixed'],
  [4, 'network'],
  [5, 'optical'],
  [6, 'ram'],
])
const LogicalDiskSchema = z.object({
  DeviceID: z.string(),
  DriveType: z.number().nullish(),
  VolumeName: z.string().nullish(),
  ProviderName: z.string().nullish(),
})
const LogicalDisksSchema = z.union([z.array(LogicalDiskSchema), LogicalDiskSchema.transform((disk) => [disk])])

/** Parses what Windows says about its disks. Returns names keyed by the drives' root folders. */
export function driveNamesOf(answer: string): Record<string, string> {
  const disks = LogicalDisksSchema.parse(JSON.parse(answer))
  const named = disks.flatMap(({ DeviceID, DriveType, ProviderName, VolumeName }) => {
    const letter = DeviceID.toUpperCase()
    if (!/^[A-Z]:$/.test(letter)) return []
    const facts = { kind: DRIVE_KINDS.get(DriveType) ?? 'unknown', label: VolumeName ?? '', letter }
    return [[`${letter}\\`, windowsDriveName({ ...facts, ...(ProviderName && { share: ProviderName }) })]]
  })
  return Object.fromEntries(named) as Record<string, string>
}

const ASK_WINDOWS =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-CimInstance Win32_LogicalDisk | Select-Object DeviceID, DriveType, VolumeName, ProviderName | ConvertTo-Json -Compress'
const ASK_LIMIT_MS = 30_000
const FRESH_FOR_MS = 30_000
const WAIT_FOR_NAMES_MS = 1500

/**
 * Remembers what File Explorer calls the drives. Windows takes a second to tell, so known names are returned at once. They are refreshed in
 * the background when the drives changed or some time has passed.
 */
export function createWindowsDriveNames(run: RunProgram, now: () => number = Date.now) {
  let known: Record<string, string> = {}
  let asking: Promise<void> | undefined
  let askedFor: string | undefined
  let askedAt = 0

  async function askWindows(): Promise<void> {
    const { code, stdout } = await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', ASK_WINDOWS], {
      timeoutMs: ASK_LIMIT_MS,
    })
    try {
      if (code === 0) known = driveNamesOf(stdout)
    } catch {
      // Keep the names from before.
    }
    asking = undefined
  }

  return async function windowsDriveNames(roots: readonly string[]): Promise<Record<string, string>> {
    const key = roots.toSorted().join('|')
    if (!asking && (key !== askedFor || now() - askedAt >= FRESH_FOR_MS)) {
      askedFor = key
      askedAt = now()
      asking = askWindows()
    }
    if (asking && roots.some((root) => !(root in known))) await withinTimeout(asking, WAIT_FOR_NAMES_MS)
    return known
  }
}

import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'
import { runProgram } from '../run-program.ts'
import type { MacAppAccess } from '../workspace-config.ts'
import { macHelperBinPath, nativeModule, type NativeModule } from './mac-pieces.ts'

/** What the Finder knows about an item besides the file itself. */
const FinderEntrySchema = z.object({
  name: z.string(),
  hidden: z.boolean().optional(),
  hidesExtension: z.boolean().optional(),
  alias: z.boolean().optional(),
  /** Whether this is a folder that the Finder shows as one file. */
  package: z.boolean().optional(),
  /** What the Finder calls this kind of file. */
  kind: z.string().optional(),
})
export type FinderEntry = z.infer<typeof FinderEntrySchema>

/** Whether the person allows access to one kind of their data. `unsupported` means that this can't be determined here. */
const DataAccessSchema = z.object({ status: z.enum(['allowed', 'not-asked', 'denied', 'restricted', 'write-only', 'unsupported']) })
type DataAccess = z.infer<typeof DataAccessSchema>

const ErrorSchema = z.object({ error: z.string() })
const AutomationSchema = z.union([ErrorSchema, z.object({ status: z.enum(['allowed', 'denied', 'not-asked', 'not-running', 'unknown']) })])
const RenameSchema = z.union([z.object({ renamed: z.literal(true) }), ErrorSchema.extend({ code: z.string() })])
const FinderEntriesSchema = z.union([ErrorSchema, z.object({ entries: z.array(FinderEntrySchema) })])
const IconSchema = z.union([ErrorSchema, z.object({ png: z.base64() })])

/** Apps whose data has its own privacy setting, by bundle identifier, with the helper's name for that data. */
const APP_DATA_KINDS: ReadonlyMap<string, string> = new Map([
  ['com.apple.iCal', 'calendar'],
  ['com.apple.reminders', 'reminders'],
  ['com.apple.AddressBook', 'contacts'],
])
/** Long enough for the person to answer a system prompt. */
const HELPER_TIMEOUT_MS = 300_000

/** What the app's own native code does on a Mac. Without that code, each function returns a value with which its caller can continue. */
type MacServices = {
  macAppAccess: MacAppAccess
  dataAccess: (kind: string, options?: { request?: boolean }) => Promise<DataAccess>
  /**
   * Renames in one atomic step, and only if the new name is free; otherwise rejects with EEXIST. Returns false if this isn't possible, in
   * which case the caller has to rename in another way.
   */
  renameExclusive: (from: string, to: string) => Promise<boolean>
  finderEntries: (folder: string) => Promise<FinderEntry[]>
  /** Returns the Finder's icon for a path as a PNG with the given width in pixels. */
  fileIcon: (path: string, width: number) => Promise<Uint8Array | undefined>
}

type Pieces = { module: NativeModule | undefined; helper: string | undefined; run: RunProgram }

export function createMacServices({ helper, module, run }: Pieces): MacServices {
  const dataAccess: MacServices['dataAccess'] = async (kind, { request = false } = {}) => {
    if (!helper) return { status: 'unsupported' }
    const { code, stderr, stdout, timedOut } = await run(helper, ['access', kind, ...(request ? ['--request'] : [])], {
      timeoutMs: HELPER_TIMEOUT_MS,
    })
    if (timedOut) throw new Error('macOS did not say in time whether the app may read this data')
    if (code !== 0) throw new Error(stderr.trim() || `The helper ended with ${code}`)
    return DataAccessSchema.parse(JSON.parse(stdout))
  }

  return {
    dataAccess,
    async macAppAccess({ bundleId }, { request }) {
      const kind = APP_DATA_KINDS.get(bundleId)
      if (kind !== undefined) return appAccessOf(await dataAccess(kind, { request }))
      if (!module) return 'unknown'
      const answer = AutomationSchema.parse(JSON.parse(await module.automationStatus(bundleId, request ? 'request' : '')))
      // macOS answers only for apps that are running.
      return 'error' in answer || answer.status === 'not-running' ? 'unknown' : answer.status
    },
    async renameExclusive(from, to) {
      if (!module) return false
      const answer = RenameSchema.parse(JSON.parse(await module.renameExclusive(from, to)))
      if ('renamed' in answer) return true
      const { code, error } = answer
      if (code === 'ENOTSUP') return false
      throw Object.assign(new Error(`${error}: ${to}`), { code })
    },
    async finderEntries(folder) {
      if (!module) return []
      const answer = FinderEntriesSchema.parse(JSON.parse(await module.finderEntries(folder)))
      if ('error' in answer) throw new Error(answer.error)
      return answer.entries
    },
    async fileIcon(path, width) {
      if (!module) return undefined
      const answer = IconSchema.parse(JSON.parse(await module.fileIcon(path, String(width))))
      return 'error' in answer ? undefined : Buffer.from(answer.png, 'base64')
    },
  }
}

function appAccessOf({ status }: DataAccess): Awaited<ReturnType<MacAppAccess>> {
  switch (status) {
    case 'allowed':
    case 'not-asked':
      return status
    case 'denied':
    case 'restricted':
    case 'write-only':
      return 'denied'
    case 'unsupported':
      return 'unknown'
  }
}

export const thisMac: MacServices = createMacServices({ module: nativeModule, helper: macHelperBinPath, run: runProgram })

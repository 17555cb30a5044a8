import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { createSettingsStore } from '../../../base/settings-store.ts'
import { NO_ACCESS, type Access } from '../versions/access.ts'

const AccessSchema = z.object({ origins: z.array(z.string()), permissions: z.array(z.string()) })

const ExtensionRecordSchema = z.object({
  /** The version that loaded last, or that the person agreed to when adding it. */
  version: z.string().nullable(),
  /** The install or update that the extension has not been told of yet. */
  installed: z
    .discriminatedUnion('reason', [
      z.object({ reason: z.literal('install') }),
      z.object({ reason: z.literal('update'), previousVersion: z.string() }),
    ])
    .nullable(),
  /** What the person agreed to when adding the extension or accepting its updates. */
  required: AccessSchema,
  /** What it got later, when it asked. */
  optional: AccessSchema.optional(),
  /** The person turned it off. */
  disabled: z.boolean().default(false),
})
type ExtensionRecord = z.infer<typeof ExtensionRecordSchema>

const BrowserExtensionsStoreSchema = z.object({
  extensions: z.record(z.string(), ExtensionRecordSchema).default({}),
  /** Records were lost with a damaged file: what has none may have been turned off, or never agreed to. */
  areSomeLost: z.boolean().default(false),
})

/** What this computer remembers of each extension, whether it is on the disk or not. */
export type ExtensionRecords = {
  extensionRecord(id: string): ExtensionRecord | undefined
  /** Makes a record where there is none. */
  updateExtensionRecord(id: string, fields: Partial<ExtensionRecord>): void
  forgetExtensionRecord(id: string): void
  requiredAccess(id: string): Access
  /** Whether an extension without a record may be one that the person turned off. */
  areSomeLost(): boolean
  /** Every extension on the disk has a record again. */
  settleLost(): void
}

export function createExtensionRecords(folder: string): ExtensionRecords {
  let isDamaged = false
  const store = createSettingsStore({
    folder,
    name: 'browser-extensions',
    schema: BrowserExtensionsStoreSchema,
    onUnreadable(error) {
      isDamaged = true
      logger.error("Failed to parse the browser's extensions", error)
    },
  })
  const all = () => store.get('extensions')
  const areSomeLost = () => store.get('areSomeLost') || isDamaged
  // The damaged file is set aside by the first write, which must therefore tell of it.
  const write = (extensions: Record<string, ExtensionRecord>) => store.change({ extensions, areSomeLost: areSomeLost() })

  return {
    extensionRecord: (id) => all()[id],
    updateExtensionRecord(id, fields) {
      const record = all()[id] ?? { version: null, installed: null, required: { ...NO_ACCESS }, disabled: false }
      write({ ...all(), [id]: { ...record, ...fields } })
    },
    forgetExtensionRecord(id) {
      const { [id]: _, ...others } = all()
      write(others)
    },
    requiredAccess: (id) => all()[id]?.required ?? NO_ACCESS,
    areSomeLost() {
      // Reading the file is what finds the damage.
      all()
      return areSomeLost()
    },
    settleLost() {
      isDamaged = false
      store.set('areSomeLost', false)
    },
  }
}

import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { createSettingsStore } from '../../../base/settings-store.ts'
import { NO_ACCESS, type Access } from '../versions/access.ts'

const AccessSchema = z.object({ origins: z.array(z.string()), permissions: z.array(z.string()) })

const ExtensionRecordSchema = z.object({
  /** The version that loaded last, or that the person agreed to on installing. */
  version: z.string().nullable(),
  /** An install or update that the extension hasn't been notified of yet. */
  installed: z
    .discriminatedUnion('reason', [
      z.object({ reason: z.literal('install') }),
      z.object({ reason: z.literal('update'), previousVersion: z.string() }),
    ])
    .nullable(),
  /** The access that the person agreed to on installing the extension or accepting its updates. */
  required: AccessSchema,
  /** The access that the extension asked for and got later. */
  optional: AccessSchema.optional(),
  /** Whether the person turned the extension off. */
  disabled: z.boolean().default(false),
})
type ExtensionRecord = z.infer<typeof ExtensionRecordSchema>

const BrowserExtensionsStoreSchema = z.object({
  extensions: z.record(z.string(), ExtensionRecordSchema).default({}),
  /** Set if a damaged file cost some records. An extension without a record may then have been turned off, or never agreed to. */
  areSomeLost: z.boolean().default(false),
})

/** What this computer remembers about each extension, even if it is no longer on disk. */
export type ExtensionRecords = {
  extensionRecord(id: string): ExtensionRecord | undefined
  /** Creates the record if there is none. */
  updateExtensionRecord(id: string, fields: Partial<ExtensionRecord>): void
  forgetExtensionRecord(id: string): void
  requiredAccess(id: string): Access
  /** Whether an extension without a record may have been turned off by the person. */
  areSomeLost(): boolean
  /** Call once every extension on disk has a record again. */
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
  // The first write replaces the damaged file, so it has to record that some were lost.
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
      // The damage is only detected by reading the file.
      all()
      return areSomeLost()
    },
    settleLost() {
      isDamaged = false
      store.set('areSomeLost', false)
    },
  }
}

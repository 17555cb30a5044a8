import { createHash } from 'node:crypto'
import { z } from 'zod'
import { AppManifestSchema, AppSlugSchema, MANIFEST_FIELDS, notAnAppId, type AppManifest } from '../../../src/shared/apps/manifest.ts'

type Fields = Readonly<Record<string, unknown>>

/** An app as stored in its record. `others` holds fields that only a later build knows. */
export type AppRecord = { id: string; guide: string; manifest: AppManifest; others?: Fields }
export type ReadRecord = { kind: 'none' } | { kind: 'invalid'; id: string; message: string } | { kind: 'app'; app: AppRecord }

/** Parses an app from a record whose fields haven't been validated. `what` names the record in messages. */
export function appFileOf(record: Fields, guide = '', what = 'The setup'): ReadRecord {
  const id = typeof record.id === 'string' ? record.id.trim() : ''
  if (!id) return { kind: 'none' }
  if (!AppSlugSchema.safeParse(id).success) return { kind: 'invalid', id: String(record.id), message: notAnAppId(String(record.id)) }
  const fields = Object.entries(record).filter(([name]) => name !== 'id')
  const manifest = AppManifestSchema.safeParse(Object.fromEntries(fields.filter(([name]) => MANIFEST_FIELDS.has(name))))
  if (!manifest.success) {
    const issues = manifest.error.issues.map(({ message, path }) => `${path.join('.')}: ${message}`)
    return { kind: 'invalid', id, message: `${what} is invalid: ${issues.join('; ')}` }
  }
  const others = fields.filter(([name]) => !MANIFEST_FIELDS.has(name))
  const app = { id, guide: guide.trim(), manifest: manifest.data }
  return { kind: 'app', app: others.length ? { ...app, others: Object.fromEntries(others) } : app }
}

/** Connections and approvals are tied to this hash. The account's name doesn't affect it. */
export function manifestHash(manifest: AppManifest): string {
  const { account: _, ...reach } = manifest
  return createHash('sha256').update(JSON.stringify(reach, inOrder)).digest('hex')
}

/** Sorts the fields, so that their order doesn't change the hash. */
const inOrder = (_: string, value: unknown) =>
  value !== null && typeof value === 'object' && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
    : value

/** What the workspace stores of an app. `setup` holds the manifest's fields together with the record's others. */
export const StoredAppSchema = z.looseObject({
  name: z.string(),
  guide: z.string().catch(''),
  setup: z.record(z.string(), z.unknown()).catch({}),
})
export type StoredApp = z.infer<typeof StoredAppSchema>

export const APP_PREFIX = 'app/'
export const appKey = (slug: string): string => `${APP_PREFIX}${slug}`
/** An app's own icon is stored under a separate key, so that changing the app doesn't write the icon again. */
export const appIconKey = (slug: string): string => `icon/${slug}`

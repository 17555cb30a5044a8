import { z } from 'zod'
import { appIconKey } from '../records/app-record.ts'
import { appsStore, writeApps } from '../records/apps-store.ts'

/** An icon that an agent gave an app. */
export type OwnIcon = { fileName: 'icon.png' | 'icon.svg'; bytes: Uint8Array }

const StoredIconSchema = z.object({ fileName: z.enum(['icon.png', 'icon.svg']), data: z.base64() })

/** Gives an app its own icon on every computer of the workspace. The icon must have passed `checkAppIcon`. */
export const setAppIcon = (slug: string, { bytes, fileName }: OwnIcon): Promise<void> =>
  writeApps(() => {
    const value = { fileName, data: Buffer.from(bytes).toString('base64') }
    return { ops: [{ t: 'set', key: appIconKey(slug), value }], result: undefined }
  })

export async function findAppIcon(slug: string): Promise<OwnIcon | undefined> {
  const stored = StoredIconSchema.safeParse((await appsStore()).get(appIconKey(slug))).data
  return stored && { fileName: stored.fileName, bytes: Buffer.from(stored.data, 'base64') }
}

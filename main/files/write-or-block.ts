import { z } from 'zod'

/** What Windows' ransomware protection kept the app's programs from changing. */
const ProtectionBlockSchema = z.object({ folder: z.string(), programs: z.array(z.string()) })
export type ProtectionBlock = z.infer<typeof ProtectionBlockSchema>

/** Told to a window, which lets the person let the programs through. */
export const PROTECTION_ERRORS = { WINDOWS_PROTECTION: { data: ProtectionBlockSchema } } as const

/** Tells whether that protection kept a write out of a folder since a moment. Without one, as on other systems, nothing did. */
export type ConfirmedBlock = (folder: string, since: number) => Promise<ProtectionBlock | undefined>

type WriteOutcome<Value> = { ok: true; value: Value } | { ok: false; blocked: ProtectionBlock } | { ok: false; error: unknown }

/** Runs a write into a folder and finds out, when it fails, whether the person could let it through. */
export async function writeOrBlock<Value>(
  folder: string,
  write: () => Promise<Value>,
  confirmedBlock: ConfirmedBlock = async () => undefined,
): Promise<WriteOutcome<Value>> {
  const since = Date.now()
  try {
    return { ok: true, value: await write() }
  } catch (error) {
    const blocked = await confirmedBlock(folder, since).catch(() => undefined)
    return blocked ? { ok: false, blocked } : { ok: false, error }
  }
}

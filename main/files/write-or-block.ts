import { z } from 'zod'

/** A write that Windows' ransomware protection blocked: the folder, and the programs to allow. */
const ProtectionBlockSchema = z.object({ folder: z.string(), programs: z.array(z.string()) })
export type ProtectionBlock = z.infer<typeof ProtectionBlockSchema>

/** Tells a window about the block, so that the person can allow the programs. */
export const PROTECTION_ERRORS = { WINDOWS_PROTECTION: { data: ProtectionBlockSchema } } as const

/** Returns whether the protection has blocked a write to a folder since a point in time. Undefined if it hasn't, and on other systems. */
export type ConfirmedBlock = (folder: string, since: number) => Promise<ProtectionBlock | undefined>

type WriteOutcome<Value> = { ok: true; value: Value } | { ok: false; blocked: ProtectionBlock } | { ok: false; error: unknown }

/** Runs a write into a folder. If it fails, finds out whether the person could allow it. */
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

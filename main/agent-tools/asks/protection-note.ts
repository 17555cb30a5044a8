import type { PermissionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import { captureFor } from '../../base/capture-exception.ts'
import {
  controlledFolderAccess,
  type ControlledFolderAccess,
  type WantedBlocks,
} from '../../shell/sandbox/controlled-folder-access/controlled-folder-access.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { chatAsks } from './chat-asks.ts'
import type { PermissionAsker } from './raise-asks.ts'

/**
 * Returns what to tell the agent when Windows' ransomware protection refused a write, and puts up a card for each folder. Returns nothing
 * for other failures and on other systems.
 */
export async function protectionNote(
  asker: PermissionAsker,
  wanted: WantedBlocks,
  windows: ControlledFolderAccess = controlledFolderAccess,
): Promise<string | undefined> {
  if (!(await windows.readMode())) return undefined
  const ask = (folder: string, programs: string[]) =>
    chatAsks().recordAsk({ asker, kind: 'folder', target: folder, extra: { allowed: 'allowed', status: 'windows-blocked', programs } })
  try {
    const blocks = await windows.awaitOurBlocks(wanted)
    return blocks.length > 0 ? await windows.reportBlocks(blocks, { ask, spell: shellPath }) : undefined
  } catch (error) {
    // The write's own error is enough for the agent.
    captureFor('windows-protection')(error)
    return undefined
  }
}

/** What programs print when the protection refuses a write. */
const REFUSED = /denied|not permitted|no such file|not found|cannot find|\bE(?:ACCES|NOENT|PERM)\b/i

/** Like `protectionNote`, for a command, whose programs may have tried to write anywhere. */
export async function commandProtectionNote(
  asker: PermissionAsker,
  { programs, since, written }: { programs: readonly string[]; since: number; written: string },
): Promise<string | undefined> {
  return REFUSED.test(written) ? protectionNote(asker, { programs, since }) : undefined
}

/**
 * Asks whose programs could not be let through from here. The person does it in Windows' settings, and their next press on the card
 * confirms it.
 */
const leftToPerson = new Set<string>()

/**
 * Lets the programs of a card through the protection, for which Windows asks for an administrator's consent. Returns false if that was
 * refused.
 */
export async function letBlockedThrough(
  { id, programs = [] }: Pick<PermissionAskRecord, 'id' | 'programs'>,
  { allowThroughProtection }: Pick<ControlledFolderAccess, 'allowThroughProtection'> = controlledFolderAccess,
): Promise<boolean> {
  if (leftToPerson.delete(id)) return true
  const outcome = await allowThroughProtection(programs)
  if (outcome !== 'failed') return outcome === 'allowed'
  leftToPerson.add(id)
  throw new Error(
    'Windows didn’t let Tesselwick through. Allow it in Windows Security, under Ransomware protection, then press Allow again.',
  )
}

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
 * What the agent has to know of a failed write when it was Windows' ransomware protection that refused it; the person gets a card for each
 * folder. Nothing for any other failure, and on other systems.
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
    // The write's own error stands by itself.
    captureFor('windows-protection')(error)
    return undefined
  }
}

/** How programs speak of a write that the protection refused. */
const REFUSED = /denied|not permitted|no such file|not found|cannot find|\bE(?:ACCES|NOENT|PERM)\b/i

/** The same for a command, whose programs may have tried to write anywhere. */
export async function commandProtectionNote(
  asker: PermissionAsker,
  { programs, since, written }: { programs: readonly string[]; since: number; written: string },
): Promise<string | undefined> {
  return REFUSED.test(written) ? protectionNote(asker, { programs, since }) : undefined
}

/** Asks whose programs could not be let through from here: the person does it in Windows' settings, and the next press says that they have. */
const leftToPerson = new Set<string>()

/** Lets the programs of a card through, with the administrator's yes that Windows asks for. False when that was refused. */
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

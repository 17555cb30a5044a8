import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { addGrants, setDenied } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { reachOf } from '../../permissions/rules/reach.ts'

/** What lies where the person keeps it. */
export type SentInPlace = { files: readonly string[]; folders: readonly string[] }

/**
 * Opens to the chat what the person sends to it, which they need not be asked for once more. Of a file's folder the rest stays as it is,
 * and so do the app's own data, what runs at log-in, and the home folder as a whole.
 */
export async function openSent(chatId: ChatId, { files, folders }: SentInPlace): Promise<void> {
  if (!files.length && !folders.length) return
  const rules = chatRules({ chatId, folders: await folderReach(chatId) })
  const asksFirst = (hostPath: string) => {
    const { level, rule } = reachOf(rules, hostPath, 'write')
    return level !== 'allow' && rule?.source !== 'system'
  }
  const opened = folders.filter((path) => asksFirst(path) && !isAtOrIn(path, rules.home))
  // An earlier "Not now" to this very folder would hold against it.
  for (const path of opened) await setDenied(chatId, 'folder', path, false)
  const source = 'attached'
  const grants = [
    ...files.filter(asksFirst).map((path) => ({ kind: 'file' as const, path, source })),
    ...opened.map((path) => ({ path, source })),
  ]
  if (grants.length) await addGrants(chatId, grants)
}

import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { shellPath } from '../../shell/paths/spelling.ts'

type Asks = DataParts['asks']['asks']

/** Says with each marked place how the chat's agent reaches its file, by the rules of this moment. A window does not know them. */
export async function reachableAsks(asks: Asks, chatId: ChatId): Promise<Asks> {
  if (!asks.length) return asks
  const { rules } = await sessionLayout({ chatId })
  return asks.map(({ file: { name, path }, ...ask }) => ({
    ...ask,
    file: { name, path, ...(reachOf(rules, path, 'read').level === 'allow' && { mount: shellPath(path) }) },
  }))
}

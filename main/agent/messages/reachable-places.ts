/*
 * Adds a `mount`, the path by which the chat's shell reaches a place, to the files and folders
 * that a message names. Both exported functions take their lookup from `mountsIn`, which loads the
 * chat's layout once per call, and both return their input as it is when it names no place.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'

// How the chat's agent reaches what a message names, by the rules of this moment. A window does not know them.

type Asks = DataParts['asks']['asks']
type MountOf = (hostPath: string) => { mount?: string }

async function mountsIn(chatId: ChatId): Promise<MountOf> {
  const layout = await sessionLayout({ chatId })
  // A level of "ask" gives no `mount` either, just like "never".
  return (path) => (reachOf(layout.rules, path, 'read').level === 'allow' ? { mount: shellPathIn(layout, path) } : {})
}

export async function reachableAsks(asks: Asks, chatId: ChatId): Promise<Asks> {
  if (!asks.length) return asks
  const mountOf = await mountsIn(chatId)
  return asks.map(({ file: { name, path }, ...ask }) => ({ ...ask, file: { name, path, ...mountOf(path) } }))
}

export async function reachableView(view: ViewContext, chatId: ChatId): Promise<ViewContext> {
  const { chosen, file, folder } = view
  if (!chosen && !file && !folder) return view
  const mountOf = await mountsIn(chatId)
  // Places are rebuilt from named fields, so a `mount` that came in with the view is dropped, not
  // passed on.
  return {
    ...view,
    ...(chosen && { chosen: chosen.map(({ kind, path }) => ({ kind, path, ...mountOf(path) })) }),
    ...(file && { file: { path: file.path, ...mountOf(file.path) } }),
    ...(folder && { folder: { display: folder.display, selected: folder.selected, ...mountOf(folder.display) } }),
  }
}

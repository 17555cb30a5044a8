import type { createStore } from 'jotai'
import { draftHref, matchScreen } from '../../../../shared/screen-routes.ts'
import { draftOfGroup } from '../../../../shared/tab-groups.ts'
import { beginDraft } from '../openers/begin-draft.ts'
import { groupOnScreenAtom } from '../use-window-tabs/group-on-screen.ts'
import { focusComposerAtEnd } from './focus-composer.ts'
import { stagedAsksAtom } from './staged-asks.ts'

type Neighbours = { openScreen: (href: string) => void; store: Pick<ReturnType<typeof createStore>, 'get' | 'set'> }

/** Has asks go with the draft that is up, or with one that is made for them. */
export function moveAsksToDraft(askIds: readonly string[], { openScreen, store }: Neighbours): void {
  const group = store.get(groupOnScreenAtom)
  const up = group === undefined ? undefined : draftOfGroup(group)
  const href = up === undefined ? beginDraft({}) : draftHref(up)
  const screen = matchScreen(href)
  const draftId = screen.kind === 'inbox' ? screen.draft : undefined
  if (draftId === undefined) return
  store.set(stagedAsksAtom, (asks) =>
    asks.map((ask) => (askIds.includes(ask.id) ? { ...ask, destination: { kind: 'draft', draftId } } : ask)),
  )
  if (up === undefined) openScreen(href)
  focusComposerAtEnd()
}

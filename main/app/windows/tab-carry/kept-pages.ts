import type { AtStake } from '../../../../src/shared/at-stake-words.ts'
import { lostUnasked } from '../../../base/at-stake.ts'
import type { Carry } from './carry.ts'

/**
 * Says whose pages go on while a tab changes windows. A live page can't leave its window, so either the window goes with the tab, and
 * everything else in it and at its goal is loaded anew elsewhere, or the tab's own pages are. If both would lose something, the tab stays.
 */
export async function keptPages(
  { from, isOnlyTab, moving }: Pick<Carry, 'from' | 'isOnlyTab' | 'moving'>,
  { into, prefersTab }: { into?: Carry['from']; prefersTab: boolean },
): Promise<'tab' | 'others' | { stays: AtStake[] }> {
  const parts = new Set(isOnlyTab ? [] : [moving.tab.id, ...moving.pages, ...moving.hostedPages])
  const [inWindow, there, ...ofTab] = await Promise.all([
    lostUnasked({ kind: 'window', id: from.window.id }),
    into ? lostUnasked({ kind: 'window', id: into.window.id }) : [],
    ...Array.from(parts, (id) => lostUnasked({ kind: 'page', id })),
  ])
  const own = isOnlyTab ? inWindow : ofTab.flat()
  const others = [...there, ...(isOnlyTab ? [] : without(inWindow, own))]
  if (own.length && others.length) return { stays: own }
  return own.length || (!others.length && prefersTab) ? 'tab' : 'others'
}

/** Pages can have the same name, so each takes only one away. */
function without(all: readonly AtStake[], some: readonly AtStake[]): AtStake[] {
  const rest = all.slice()
  for (const { kind, name } of some) {
    const at = rest.findIndex((one) => one.kind === kind && one.name === name)
    if (at >= 0) rest.splice(at, 1)
  }
  return rest
}

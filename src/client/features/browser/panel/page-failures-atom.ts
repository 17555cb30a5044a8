import { atom } from 'jotai'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import type { ChangeFailure, PageFailure } from './page-failure.ts'

/** The pages that failed to load. Used where they are drawn, and in the rows above them. */
export const pageFailuresAtom = atom<Readonly<Record<BrowserTargetId, PageFailure>>>({})

export const changeFailureAtom = atom(null, (_get, set, targetId: BrowserTargetId, change: Parameters<ChangeFailure>[0]) =>
  set(pageFailuresAtom, (failures) => {
    const { [targetId]: before, ...others } = failures
    const next = change(before)
    if (next === before) return failures
    return next ? { ...others, [targetId]: next } : others
  }),
)

import { keptAtom } from '../../lib/kept-state.ts'

/** An earlier version stands beside the file as it is now, and not over it. */
export const versionBesideAtom = keptAtom<boolean>('view', 'version-beside.v1', false)

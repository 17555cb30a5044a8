import { keptAtom } from '../../../common/base/kept-state.ts'

/** Whether an earlier version is shown beside the current file instead of covering it. */
export const versionBesideAtom = keptAtom<boolean>('view', 'version-beside.v1', false)

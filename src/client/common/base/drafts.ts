import { atom } from 'jotai'
import { applyDraftOps, NO_DRAFTS, type Draft, type DraftOp, type DraftsSnapshot } from '../../../shared/drafts.ts'
import { api } from './bridge-api.ts'
import { createOpMirror, memoryMirrorBridge } from './op-mirror.ts'

const applyTo = (snapshot: DraftsSnapshot, ops: readonly DraftOp[]): DraftsSnapshot => ({
  ...snapshot,
  drafts: applyDraftOps(snapshot.drafts, ops),
})
const bridge = api?.drafts ?? memoryMirrorBridge({ ...NO_DRAFTS, areAllHere: true }, applyTo)
const { shownAtom, applyOpsAtom } = createOpMirror(bridge, applyTo)

/** All unsent messages, as this window shows them. */
export const draftsAtom = atom((get): readonly Draft[] => get(shownAtom).drafts)

/** Whether all drafts have been read. Until then, a missing draft may still arrive, so don't drop anything that belongs to it. */
export const areDraftsHereAtom = atom((get) => get(shownAtom).areAllHere)

/** Shows the changes at once. Settles when the drafts' files have been written, and rejects if that failed. */
export const applyDraftOpsAtom = atom(null, (_get, set, ops: readonly DraftOp[]) => set(applyOpsAtom, ops))

/** Replaces a draft with what `update` returns for its current state. */
export const updateDraftAtom = atom(null, (_get, set, { id, update }: { id: string; update: (draft: Draft) => Draft }) =>
  set(applyOpsAtom, ({ drafts }) => {
    const draft = drafts.find((each) => each.id === id)
    const change = draft && draftUpdateOf(draft, update(draft))
    return change ? [change] : []
  }),
)

export const removeDraftAtom = atom(null, (_get, set, id: string) => set(applyOpsAtom, [{ type: 'remove', id }]))

type DraftUpdate = Extract<DraftOp, { type: 'update' }>
const REQUIRED: ReadonlySet<string> = new Set(['createdAt', 'id', 'updatedAt', 'words'])

/**
 * Returns the op that turns one state of a draft into another. It only names the fields that differ, so that changes made elsewhere to
 * other fields are kept.
 */
function draftUpdateOf(before: Draft, after: Draft): DraftUpdate | undefined {
  const { id: _id, ...fields } = after
  const isChanged = (field: string, value: unknown) => JSON.stringify(value) !== JSON.stringify(before[field as keyof Draft])
  const changed = Object.entries(fields).filter(([field, value]) => value !== undefined && isChanged(field, value))
  const gone = Object.keys(before).filter((field) => after[field as keyof Draft] === undefined && !REQUIRED.has(field))
  if (!changed.length && !gone.length) return undefined
  return { type: 'update', id: before.id, set: Object.fromEntries(changed), ...(gone.length && { unset: gone as DraftUpdate['unset'] }) }
}

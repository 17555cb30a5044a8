import { ulid } from 'ulid'
import type { Draft, DraftContext, DraftPath } from '../../../../shared/drafts.ts'
import { pathOf, type AttachedItem } from '../../../common/attachments/attached-item.ts'
import type { ComposerSnapshot } from './composer-box.ts'
import { itemOf } from './use-folder-items.ts'

/** What a composer and its draft have in common. */
export type DraftContent = Pick<ComposerSnapshot, 'items' | 'prompt'>

/** Whether one of the draft's own tabs shows a path. It then has a chip of its own and isn't listed with the attachments. */
type IsInTab = (path: string) => boolean
const inNoTab: IsInTab = () => false

/** What a composer shows of a draft. The draft's file doesn't distinguish attachments from the rest of the context. */
export function contentOf({ attached = [], context = [], words }: Draft, isInTab = inNoTab): ComposerSnapshot {
  const loose = context.filter(isPath).filter(({ path }) => !isInTab(path))
  const paths = new Map([...attached, ...loose].map((item) => [item.path, item]))
  return { prompt: words, items: Array.from(paths.values(), itemOf) }
}
/** Returns a new draft with a composer's content. */
export function draftWith({ items, prompt }: DraftContent, at: number): Draft {
  const attached = attachedPathsOf(items)
  return { id: ulid(), createdAt: at, updatedAt: at, words: prompt, ...(attached.length > 0 && { attached }) }
}
/** What a draft stores of a composer's content. */
export const fieldsOf = ({ context }: Draft, { items, prompt }: DraftContent, isInTab = inNoTab): Partial<Draft> => ({
  words: prompt,
  attached: attachedPathsOf(items),
  ...(context?.some(isPath) && { context: context.filter((item) => !isPath(item) || isInTab(item.path)) }),
})
const isPath = (item: DraftContext): item is DraftPath => 'path' in item

export function attachedPathsOf(items: readonly AttachedItem[]): DraftPath[] {
  return items.flatMap((item): DraftPath[] => {
    const path = pathOf(item)
    return path === undefined ? [] : [{ kind: item.type, path }]
  })
}

/** Ignores space around the text, which a draft's file may lose. */
export const isSame = (one: DraftContent, other: DraftContent) =>
  one.prompt.trim() === other.prompt.trim() && JSON.stringify(attachedPathsOf(one.items)) === JSON.stringify(attachedPathsOf(other.items))

/** Whether another window has changed a draft's text since this composer last agreed with it. */
export const isWrittenElsewhere = ({ words }: Draft, agreed: DraftContent | undefined): boolean =>
  agreed !== undefined && words.trim() !== agreed.prompt.trim()

import type { Draft, DraftContext, DraftPath } from '../../../shared/drafts.ts'
import { pathOf, type AttachedItem } from './attachments/attached-item.ts'
import type { ComposerSnapshot } from './composer-box.ts'
import { itemOf } from './use-folder-items.ts'

/** What a box and its draft have in common. */
export type DraftContent = Pick<ComposerSnapshot, 'items' | 'prompt'>

/** Whether one of the draft's own tabs shows a path: then it has a chip of its own, and is not among the attachments. */
type IsInTab = (path: string) => boolean
const inNoTab: IsInTab = () => false

/** What a box shows of a draft. Its file does not tell what was attached from elsewhere from the rest of the context. */
export function contentOf({ attached = [], context = [], words }: Draft, isInTab = inNoTab): ComposerSnapshot {
  const loose = context.filter(isPath).filter(({ path }) => !isInTab(path))
  const paths = new Map([...attached, ...loose].map((item) => [item.path, item]))
  return { prompt: words, items: Array.from(paths.values(), itemOf) }
}
/** What a draft keeps of a box. */
export const fieldsOf = ({ context }: Draft, { items, prompt }: DraftContent, isInTab = inNoTab): Partial<Draft> => ({
  words: prompt,
  attached: pathsOf(items),
  ...(context?.some(isPath) && { context: context.filter((item) => !isPath(item) || isInTab(item.path)) }),
})
const isPath = (item: DraftContext): item is DraftPath => 'path' in item

export function pathsOf(items: readonly AttachedItem[]): DraftPath[] {
  return items.flatMap((item): DraftPath[] => {
    const path = pathOf(item)
    return path === undefined ? [] : [{ kind: item.type, path }]
  })
}

/** Space around the words may be lost on the way through a draft's file: that is no news. */
export const isSame = (one: DraftContent, other: DraftContent) =>
  one.prompt.trim() === other.prompt.trim() && JSON.stringify(pathsOf(one.items)) === JSON.stringify(pathsOf(other.items))

/** Whether another window has written in a draft since a box last agreed with it. */
export const isWrittenElsewhere = ({ words }: Draft, agreed: DraftContent | undefined): boolean =>
  agreed !== undefined && words.trim() !== agreed.prompt.trim()

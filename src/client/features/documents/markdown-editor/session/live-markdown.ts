import { ChangeSet, Text } from '@codemirror/state'
import type { Node } from '@milkdown/kit/prose/model'
import { createFileSession, type FileSession, type FileSessionOptions } from '../../../../common/files/live/file-session.ts'
import { mayBeCut } from '../../../../common/files/live/read-whole.ts'
import type { UnsavedEdits } from '../../../../common/files/live/unsaved-edits.ts'
import { changedStretch } from '../../../../../shared/text-edits.ts'
import { changesLeft } from '../../code-editor/merge/left-edits.ts'
import { changesBetween } from '../../../../../shared/text-merge/line-diff.ts'
import { mergeWithSaves } from '../../../../../shared/text-merge/written-text.ts'
import { withLastingAddresses } from '../../../../../shared/lasting-addresses.ts'
import { fileText, inLineBreak, textForm, type FormedText } from '../../../../../shared/text-merge/text-form.ts'
import { mergeFrontMatter } from '../insertions/merge-front-matter.ts'
import { sameKeys } from '../sync/block-keys.ts'
import type { DiskState } from '../sync/disk-state.ts'
import type { DocSync } from '../sync/doc-sync.ts'
import type { DocRange, TagMerge } from '../sync/merge.ts'
import type { Written } from './drafts.ts'

/** The document that the person sees and edits. */
interface MarkdownScreen {
  doc: () => Node
  /** Applies letters to the document that are only in the page so far. */
  flushTyping: () => void
  isComposing: () => boolean
  /** Settles when no character is being composed, as in Japanese. A change next to a half-composed character would double it. */
  composed: () => Promise<void>
  /** Receives each transaction of a merge before it is applied. */
  tag: TagMerge
  /** Adds what is being typed beside the document and isn't part of it yet. Undefined if there is nothing. */
  withDrafts: (now: Written) => Written | undefined
}

export interface TakenIn {
  /** The changed ranges of the document. */
  flashes: readonly DocRange[]
  hasNewFrontMatter: boolean
  /** Whether the person's version of something was kept instead of the other writer's. */
  keptYours: boolean
  /** The other writer's text that isn't in the document. */
  leftOut: string
  /** The other writer's whole text, if it couldn't be merged and the person's stays. */
  refused?: string
  /** A sentence that says what happened. */
  result: string
}

interface LiveMarkdownOptions extends FileSessionOptions {
  disk: DiskState
  onExternalChange: (change: TakenIn) => void
  /** Called when the front matter on disk has changed. It includes the person's unsaved changes. */
  onFrontMatter: (frontMatter: string) => void
  screen: MarkdownScreen
  sync: DocSync
}

export type LiveMarkdown = FileSession & {
  /** The text that the document was last in sync with. */
  disk: () => DiskState
  /** Must be called for every change of the document. Changes made by a merge are recognized here. */
  edited: () => void
  /** The front matter with the person's changes. */
  frontMatter: () => string
  /** Sets the front matter as edited by the person. It is saved like a change to the text. */
  setFrontMatter: (frontMatter: string) => void
  /** The changes that an earlier editor's unsaved edits would make to the file's current text. Undefined if the file already has them. */
  placeLeft: (left: UnsavedEdits) => ChangeSet | undefined
  /** Puts unsaved edits back into the document, as if the person had typed them now. */
  putBack: (left: UnsavedEdits) => void
}

/** Saves of longer texts send only the changes, because sending everything would hold up typing. */
const SENT_WHOLE_CHARS = 100_000

/** Keeps a document and its Markdown file in step, while the person types and others write the file. */
export function createLiveMarkdown({ onExternalChange, onFrontMatter, screen, sync, ...options }: LiveMarkdownOptions): LiveMarkdown {
  let { disk } = options
  /** The person's front matter, if it isn't on disk yet. */
  let ownFrontMatter: string | undefined
  let isMerging = false
  /** The version that couldn't be read, and why. */
  let unreadable: { version: string; detail: string } | undefined
  let spliced: { disk: DiskState; doc: Node; body: string } | undefined

  function text(): string {
    screen.flushTyping()
    const body = spliced?.disk === disk && spliced.doc === screen.doc() ? spliced.body : sync.splicedBody(disk)
    spliced = { disk, doc: screen.doc(), body }
    // The document was read in the same way, and stays in step.
    return withLastingAddresses((ownFrontMatter ?? disk.fm) + body)
  }
  const written = (): Written => ({ doc: screen.doc(), frontMatter: ownFrontMatter ?? disk.fm })
  /** The file's text with what is being typed beside the document. */
  function draftedText(): string | undefined {
    const drafted = screen.withDrafts(written())
    return drafted && drafted.frontMatter + sync.bodyWith(disk, drafted.doc)
  }
  const isSaved = () => spliced?.disk === disk && spliced.doc === screen.doc() && spliced.body === disk.body
  const isInStep = () =>
    sameKeys(
      screen.doc().children,
      disk.nodes.map(({ node }) => node),
    )

  const session = createFileSession<{ before: string }>(
    {
      version: () => disk.version,
      whole: text,
      isCut: (content) => mayBeCut(content, { text: () => disk.text, end: (chars) => disk.text.slice(-chars) }),
      isUnsaved: () => ownFrontMatter !== undefined || !(isSaved() || isInStep()),
      hasDraft: () => screen.withDrafts(written()) !== undefined,
      unsavedEdits({ hasFailed }) {
        if (screen.isComposing()) return undefined
        const next = text()
        const drafted = draftedText()
        const edits: unknown = changesOf(disk.text, drafted ?? next).toJSON()
        const isWhole = hasFailed && drafted === undefined
        return { base: disk.text, baseVersion: disk.version, edits, ...(isWhole && { content: [changedStretch(disk.text, next)] }) }
      },
      async nextSave() {
        await screen.composed()
        const next = text()
        if (next === disk.text) {
          ownFrontMatter = undefined
          return undefined
        }
        const [base, doc] = [disk, screen.doc()]
        return {
          content: next.length <= SENT_WHOLE_CHARS ? next : [changedStretch(base.text, next)],
          written(version) {
            disk = sync.diskAfterSave(base, next, version)
            if (ownFrontMatter === disk.fm) ownFrontMatter = undefined
            spliced = { disk, doc, body: disk.body }
            return { before: base.text }
          },
        }
      },
      async takeIn({ content, version }, unread) {
        if (content === disk.text) {
          disk = { ...disk, version }
          return
        }
        if (version !== unreadable?.version) {
          await screen.composed()
          const before = unread.map((save) => save.before)
          const both = before.length ? mergeWithSaves({ before, last: disk.text, ours: text(), theirs: content }) : undefined
          if (both) showBoth(content, version, both)
          else mergeIn(content, version)
        }
        if (!unreadable) return
        options.onStatus('error', unreadable.detail)
        throw new Error(unreadable.detail)
      },
    },
    options,
  )

  /** Shows what both have written, of whom one may not have read the other's text. The next save brings it into the file. */
  function showBoth(content: string, version: string, { isMerged, text: both }: { text: string; isMerged: boolean }): void {
    const now = sync.patchDisk(disk, text(), disk.version)
    const { bom, lineBreak } = textForm(content)
    const merged = mergeQuietly(now, fileText({ bom, body: inLineBreak(both, lineBreak), lineBreak }), version)
    if (!merged) return
    disk = sync.patchDisk(merged.next, content, version)
    // The file gets exactly this text, not one that is written anew from the document.
    spliced = { disk, doc: screen.doc(), body: merged.next.body }
    ownFrontMatter = merged.next.fm === disk.fm ? undefined : merged.next.fm
    const hasNewFrontMatter = merged.next.fm !== now.fm
    if (hasNewFrontMatter) onFrontMatter(merged.next.fm)
    const result = isMerged ? merged.result : 'somebody else has written there at the same time, so your text was kept'
    const refused = !isMerged && { refused: content }
    onExternalChange({ flashes: merged.flashes, hasNewFrontMatter, keptYours: false, leftOut: '', result, ...refused })
  }

  /** Merges a text into the document. Undefined if it can't be read. */
  function mergeQuietly(base: DiskState, content: string, version: string) {
    isMerging = true
    try {
      const merged = sync.merge(base, content, version, screen.tag)
      unreadable = undefined
      return merged
    } catch (error) {
      // Wait for the next version, because this one would always fail.
      unreadable = {
        version,
        detail: `Couldn’t read the new file (${error instanceof Error && error.message ? error.message : 'unknown'})`,
      }
      return undefined
    } finally {
      isMerging = false
    }
  }

  function mergeIn(content: string, version: string): void {
    const base = disk
    const merged = mergeQuietly(base, content, version)
    if (!merged) return
    disk = merged.next
    let { result } = merged
    let keptYours = merged.conflicts > 0
    const hasNewFrontMatter = disk.fm !== base.fm
    if (ownFrontMatter === disk.fm || ownFrontMatter === base.fm) ownFrontMatter = undefined
    const shown = ownFrontMatter ?? base.fm
    if (ownFrontMatter !== undefined && hasNewFrontMatter) {
      // Keep all properties that only one side has changed.
      const both = mergeFrontMatter(base.fm, ownFrontMatter, disk.fm)
      ownFrontMatter = both.frontMatter === disk.fm ? undefined : both.frontMatter
      if (both.conflicts) {
        keptYours = true
        result += '; the properties you are editing were also changed elsewhere, so yours were kept'
      }
    }
    const now = ownFrontMatter ?? disk.fm
    if (now !== shown) onFrontMatter(now)
    onExternalChange({ flashes: merged.flashes, hasNewFrontMatter, keptYours, leftOut: merged.leftOut, result })
  }

  function edited() {
    if (!isMerging) session.edited()
  }

  const placeLeft = (left: UnsavedEdits) => changesLeft(left, linesOf(textForm(text())), { text: disk.text, version: disk.version })

  return {
    ...session,
    disk: () => disk,
    edited,
    frontMatter: () => ownFrontMatter ?? disk.fm,
    setFrontMatter(frontMatter) {
      ownFrontMatter = frontMatter
      edited()
    },
    placeLeft,
    putBack(left) {
      const before = textForm(text())
      const changes = placeLeft(left)
      if (!changes) return
      const after = changes.apply(linesOf(before))
      const next = fileText({ ...before, body: after.sliceString(0, after.length, before.lineBreak) })
      const now = sync.patchDisk(disk, text(), disk.version)
      const written = sync.merge(now, next, disk.version, (transaction, flashes) => {
        screen.tag(transaction.setMeta('addToHistory', true), flashes)
      }).next
      if (written.fm === now.fm) return
      ownFrontMatter = written.fm
      onFrontMatter(written.fm)
      edited()
    },
  }
}

const linesOf = ({ body, lineBreak }: FormedText): Text => Text.of(body.split(lineBreak))

/** In the format of the plain-text editor's unsaved edits, so that each editor can restore what the other left. */
function changesOf(before: string, after: string): ChangeSet {
  const [from, to] = [textForm(before), textForm(after)]
  return changesBetween(from.body, to.body, from.lineBreak)
}

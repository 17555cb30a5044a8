import { ChangeSet, Text } from '@codemirror/state'
import type { Node } from '@milkdown/kit/prose/model'
import type { LiveSession } from '../../../lib/live-files/open-editors.ts'
import { createFileWriter, UNREAD_MS } from '../../../lib/live-files/file-writer.ts'
import { createWholeReader, LOOK_AGAIN_MS, mayBeCut } from '../../../lib/live-files/read-whole.ts'
import { createSaveQueue, type OnSaveStatus } from '../../../lib/live-files/save-queue.ts'
import type { ReadText, TextFiles } from '../../../lib/live-files/text-files.ts'
import type { EditKeeper, UnsavedEdits } from '../../../lib/live-files/unsaved-edits.ts'
import type { TextEdit } from '../../../../shared/text-edits.ts'
import { changesLeft } from '../../code-editor/merge/left-edits.ts'
import { changesBetween } from '../../../../shared/text-merge/line-diff.ts'
import { findWritersBase, type OwnSave } from '../../../../shared/text-merge/written-text.ts'
import { fileText, textForm, type FormedText } from '../../../../shared/text-merge/text-form.ts'
import { CANT_SAVE_TEXT_FORMAT } from '../../document-viewers/states/editor-notes.tsx'
import { mergeFrontMatter } from '../insertions/merge-front-matter.ts'
import { sameKeys } from '../sync/block-keys.ts'
import type { DiskState } from '../sync/disk-state.ts'
import type { DocSync } from '../sync/doc-sync.ts'
import type { DocRange, TagMerge } from '../sync/merge.ts'
import { SAVE_AGAIN_MS } from '../../../../shared/save-pace.ts'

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
}

export interface TakenIn {
  /** The changed ranges of the document. */
  flashes: readonly DocRange[]
  hasNewFrontMatter: boolean
  /** Whether the person's version of something was kept instead of the other writer's. */
  keptYours: boolean
  /** A sentence that says what happened. */
  result: string
}

interface LiveMarkdownOptions {
  disk: DiskState
  files: TextFiles
  hostPath: string
  /** Keeps unsaved edits until the file has them. */
  keeper?: EditKeeper
  onExternalChange: (change: TakenIn) => void
  /** Called when the front matter on disk has changed. It includes the person's unsaved changes. */
  onFrontMatter: (frontMatter: string) => void
  onStatus: OnSaveStatus
  /** Called when the file turns out to have an encoding that can't be written back. */
  onUnsaveable: () => void
  screen: MarkdownScreen
  sync: DocSync
}

export type LiveMarkdown = LiveSession & {
  /** The text that the document was last in sync with. */
  disk: () => DiskState
  /** Must be called for every change of the document. Changes made by a merge are recognized here. */
  edited: () => void
  /** Saves at the person's request, which also creates the file again if it is gone. */
  saveAgain: () => void
  /** Sets the front matter as edited by the person. It is saved like a change to the text. */
  setFrontMatter: (frontMatter: string) => void
  /** The changes that an earlier editor's unsaved edits would make to the file's current text. Undefined if the file already has them. */
  placeLeft: (left: UnsavedEdits) => ChangeSet | undefined
  /** Puts unsaved edits back into the document, as if the person had typed them now. */
  putBack: (left: UnsavedEdits) => void
}

type FileForm = FormedText & { state: DiskState }

/** Saves of longer texts send only the changes, because sending everything would hold up typing. */
const SENT_WHOLE_CHARS = 100_000
/** Someone who typed this recently is still looking at the place. */
const TYPING_MS = 10_000
/** How soon unsaved edits are stored. Delayed, so that storing them never holds up a key press. */
const KEPT_AFTER_MS = 150

/** Keeps a document and its Markdown file in step, while the person types and others write the file. */
export function createLiveMarkdown(options: LiveMarkdownOptions): LiveMarkdown {
  const { files, hostPath, keeper, screen, sync } = options
  let { disk } = options
  /** The person's front matter, if it isn't on disk yet. */
  let ownFrontMatter: string | undefined
  let isMerging = false
  let isReadOnly = false
  let isDestroyed = false
  /** The version that couldn't be read, and why. */
  let unreadable: { version: string; detail: string } | undefined
  const writer = createFileWriter<OwnSave<FileForm>>({ files, hostPath, whole: () => text() })
  let typedAt = 0
  let lookingAgain: ReturnType<typeof setTimeout> | undefined
  let keeping: ReturnType<typeof setTimeout> | undefined
  let spliced: { disk: DiskState; doc: Node; body: string } | undefined

  const queue = createSaveQueue({
    label: `Editor of ${hostPath}`,
    save,
    onStatus(status, detail) {
      if (status === 'error') keepSoon()
      options.onStatus(status, detail)
    },
  })
  const readWhole = createWholeReader({
    files,
    hostPath,
    isCut: (content) => mayBeCut(content, { text: () => disk.text, end: (chars) => disk.text.slice(-chars) }),
    isTyping: () => Date.now() - typedAt < TYPING_MS,
  })

  function text(): string {
    screen.flushTyping()
    const body = spliced?.disk === disk && spliced.doc === screen.doc() ? spliced.body : sync.splicedBody(disk)
    spliced = { disk, doc: screen.doc(), body }
    return (ownFrontMatter ?? disk.fm) + body
  }
  const isInStep = () =>
    ownFrontMatter === undefined &&
    sameKeys(
      screen.doc().children,
      disk.nodes.map(({ node }) => node),
    )

  function keepSoon() {
    keeping ??= setTimeout(() => {
      keeping = undefined
      if (screen.isComposing()) keepSoon()
      else keep()
    }, KEPT_AFTER_MS)
  }
  function keep() {
    if (!keeper) return
    const now = text()
    if (now === disk.text) keeper.forget()
    else keeper.keep(() => ({ base: disk.text, baseVersion: disk.version, edits: changesOf(disk.text, now).toJSON() as unknown }))
  }

  async function save() {
    await screen.composed()
    const next = text()
    if (next === disk.text) {
      ownFrontMatter = undefined
      keep()
      return options.onStatus('saved')
    }
    if (isReadOnly) throw new Error(CANT_SAVE_TEXT_FORMAT)
    options.onStatus('saving')
    const [base, doc] = [disk, screen.doc()]
    const answer = await write(base, next)
    if (!answer.ok) {
      const read = await readWhole({ ...answer, saveable: true })
      if (read && !(await takeIn(read))) return undefined
      return queue.schedule(read ? SAVE_AGAIN_MS : LOOK_AGAIN_MS)
    }
    writer.saved(answer.version, { before: formOf(base), edits: changesOf(base.text, next) })
    disk = sync.diskAfterSave(base, next, answer.version)
    if (ownFrontMatter === disk.fm) ownFrontMatter = undefined
    if (screen.doc() === doc && ownFrontMatter === undefined) {
      spliced = { disk, doc, body: disk.body }
      clearTimeout(keeping)
      keeping = undefined
      keeper?.forget()
      return options.onStatus('saved')
    }
    options.onStatus('saved')
    keepSoon()
    if (!isDestroyed) queue.schedule()
    return undefined
  }

  function write(base: DiskState, next: string) {
    const content = next.length <= SENT_WHOLE_CHARS ? next : [editBetween(base.text, next)]
    return writer.write({ baseVersion: base.version, content })
  }

  async function pull() {
    if (isDestroyed) return
    const newer = await files.readNewer(hostPath, disk.version)
    const read = newer && (await readWhole(newer))
    if (isDestroyed || read === null) return
    if (!read) {
      clearTimeout(lookingAgain)
      lookingAgain = setTimeout(() => void queue.pull(pull), LOOK_AGAIN_MS)
      return
    }
    isReadOnly = !read.saveable
    if (isReadOnly) options.onUnsaveable()
    else await takeIn(read)
  }

  /** Returns whether the document has the other writer's change. */
  async function takeIn({ content, version }: ReadText): Promise<boolean> {
    if (version === disk.version) return true
    if (version === unreadable?.version) {
      options.onStatus('error', unreadable.detail)
      return false
    }
    if (content === disk.text) {
      disk = { ...disk, version }
      return true
    }
    await screen.composed()
    return mergeIn(content, version)
  }

  /**
   * The state that the other writer started from. A program may read the file, change it and write it back, which undoes what was saved in
   * between.
   */
  function writersBase(content: string, version: string): DiskState {
    const unread = Date.now() - typedAt > UNREAD_MS ? [] : writer.unreadBy(version)
    const last = unread.at(-1)
    if (!last) return disk
    const pending = ChangeSet.empty(last.edits.newLength)
    return findWritersBase({ disk: formOf(disk), pending, unread, written: textForm(content) }).from.state
  }

  function mergeIn(content: string, version: string): boolean {
    const [before, base] = [disk, writersBase(content, version)]
    isMerging = true
    let merged
    try {
      merged = sync.merge(base, content, version, screen.tag)
    } catch (error) {
      // Wait for the next version, because this one would always fail.
      const detail = `Could not read the new file (${error instanceof Error && error.message ? error.message : 'unknown'})`
      unreadable = { version, detail }
      options.onStatus('error', detail)
      return false
    } finally {
      isMerging = false
    }
    unreadable = undefined
    writer.forgetSaves()
    disk = merged.next
    let { result } = merged
    let keptYours = merged.conflicts > 0
    const hasNewFrontMatter = disk.fm !== base.fm
    // The other writer has undone front matter that was saved meanwhile.
    if (base !== before && before.fm !== base.fm) ownFrontMatter ??= before.fm
    if (ownFrontMatter === disk.fm || ownFrontMatter === base.fm) ownFrontMatter = undefined
    const shown = ownFrontMatter ?? base.fm
    if (ownFrontMatter !== undefined && hasNewFrontMatter) {
      // Keep all properties that only one side has changed.
      const both = mergeFrontMatter(base.fm, ownFrontMatter, disk.fm)
      ownFrontMatter = both.frontMatter === disk.fm ? undefined : both.frontMatter
      if (both.conflicts) {
        keptYours = true
        result += '; the agent also changed the properties you are editing, so yours were kept'
      }
    }
    const now = ownFrontMatter ?? disk.fm
    if (now !== shown) options.onFrontMatter(now)
    options.onExternalChange({ flashes: merged.flashes, hasNewFrontMatter, keptYours, result })
    if (!isInStep()) {
      keepSoon()
      queue.schedule()
    }
    return true
  }

  function edited() {
    if (isMerging) return
    typedAt = Date.now()
    keepSoon()
    queue.schedule()
  }

  const placeLeft = (left: UnsavedEdits) => changesLeft(left, linesOf(textForm(text())), { text: disk.text, version: disk.version })

  return {
    disk: () => disk,
    edited,
    flush: queue.flush,
    pull({ isChosen } = {}) {
      if (isChosen) writer.forgetSaves()
      return queue.pull(pull)
    },
    saveAgain() {
      writer.bringBack()
      queue.schedule(0)
    },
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
      options.onFrontMatter(written.fm)
      edited()
    },
    async destroy() {
      await queue.flush()
      isDestroyed = true
      writer.end()
      clearTimeout(lookingAgain)
      clearTimeout(keeping)
      queue.cancel()
      if (keeping !== undefined) keep()
      keeper?.end()
    },
  }
}

const linesOf = ({ body, lineBreak }: FormedText): Text => Text.of(body.split(lineBreak))
const formOf = (state: DiskState): FileForm => ({ ...textForm(state.text), state })

/** In the format of the plain-text editor's unsaved edits, so that each editor can restore what the other left. */
function changesOf(before: string, after: string): ChangeSet {
  const [from, to] = [textForm(before), textForm(after)]
  return changesBetween(from.body, to.body, from.lineBreak)
}

function editBetween(before: string, after: string): TextEdit {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before.charCodeAt(start) === after.charCodeAt(start)) start++
  let end = 0
  while (end < most - start && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)) end++
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) }
}

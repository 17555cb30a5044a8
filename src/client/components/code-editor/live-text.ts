import { ChangeSet, Text } from '@codemirror/state'
import { ORPCError } from '@orpc/client'
import type { LiveSession } from '../../lib/live-files/open-editors.ts'
import { createFileWriter, UNREAD_MS } from '../../lib/live-files/file-writer.ts'
import { createWholeReader, LOOK_AGAIN_MS, mayBeCut } from '../../lib/live-files/read-whole.ts'
import { createSaveQueue, type OnSaveStatus } from '../../lib/live-files/save-queue.ts'
import type { ReadText, TextFiles } from '../../lib/live-files/text-files.ts'
import type { EditKeeper, UnsavedEdits } from '../../lib/live-files/unsaved-edits.ts'
import { CANT_SAVE_TEXT_FORMAT } from '../document-viewers/states/editor-notes.tsx'
import { changesLeft } from './merge/left-edits.ts'
import { rebase } from '../../../shared/text-merge/rebase.ts'
import { findWritersBase, type OwnSave } from '../../../shared/text-merge/written-text.ts'
import { fileEdits, fileText, textForm, type FormedText, type TextForm } from '../../../shared/text-merge/text-form.ts'
import { SAVE_AGAIN_MS } from '../../../shared/save-pace.ts'

export type { ReadText, TextFiles }

/** The document that the person sees and edits. */
type TextScreen = {
  doc: () => Text
  /** Applies another writer's changes. The caret stays with the text around it, and undo skips them. */
  takeIn: (changes: ChangeSet) => void
  /** Settles when no character is being composed, as in Japanese. A change next to a half-composed character would double it. */
  composed: () => Promise<void>
}

export type ExternalChange = {
  /** Where the other writer's first change is in the document. */
  at: number
  /** Whether it touched the person's unsaved edits. */
  overlapped: boolean
}

type LiveTextOptions = {
  files: TextFiles
  hostPath: string
  initial: ReadText
  /** Keeps unsaved edits until the file has them. */
  keeper?: EditKeeper
  onExternalChange: (change: ExternalChange) => void
  onStatus: OnSaveStatus
  /** Called when the file has grown too large to be read whole, as logs do. */
  onTooLarge: () => void
  /** Called when the file turns out to have an encoding that can't be written back. */
  onUnsaveable: () => void
  readOnly: boolean
  screen: TextScreen
}

export type LiveText = LiveSession & {
  /** Must be called with every change that the person makes. */
  edited: (changes: ChangeSet) => void
  /** Saves at the person's request, which also creates the file again if it is gone. */
  saveAgain: () => void
  /** The changes that would put an earlier editor's unsaved edits into the current text. */
  placeLeft: (left: UnsavedEdits) => ChangeSet | undefined
}

/** The last known text of the file. */
type DiskText = FormedText & {
  doc: Text
  version: string
  /** The file's line breaks still differ from the document's. The next save changes them. */
  isOtherForm: boolean
}

/** Saves of longer texts send only the edits, because sending everything would hold up typing. */
const SENT_WHOLE_CHARS = 100_000
/**
 * For a larger text, the original is stored along with the unsaved edits only after a save has failed, since it would double what each save
 * writes.
 */
const SMALL_BASE_CHARS = 1_000_000
/**
 * Longer texts aren't read again at once, but after a pause of `RESTS` times the last reading time, because a log may grow all the time.
 */
const READ_AT_ONCE_CHARS = 1_000_000
const RESTS = 10
const LONGEST_REST_MS = 10_000
/** Someone who typed this recently is still looking at the place. */
const TYPING_MS = 10_000

/** Keeps a document and its file in sync while the person types and others write to the file. */
export function createLiveText(options: LiveTextOptions): LiveText {
  const { files, hostPath, initial, keeper, onExternalChange, onUnsaveable, screen } = options
  let isReadOnly = options.readOnly
  let isDestroyed = false
  let hasFailed = false

  let disk = diskText(textForm(initial.content), screen.doc(), initial.version)
  /** The person's unsaved edits, as changes from the file's text to the document. */
  let pending = ChangeSet.empty(screen.doc().length)
  /** What was typed since the current save began. */
  let sinceSave: ChangeSet | undefined
  const writer = createFileWriter<OwnSave<DiskText>>({ files, hostPath, whole: () => wholeOf(screen.doc()) })
  let typedAt = 0
  let lookingAgain: ReturnType<typeof setTimeout> | undefined
  let restsUntil = 0
  const readWhole = createWholeReader({
    files,
    hostPath,
    isCut: (content) =>
      mayBeCut(content, {
        text: () => fileText(disk),
        end: (chars) => disk.doc.sliceString(Math.max(0, disk.doc.length - chars), disk.doc.length, disk.lineBreak),
      }),
    isTyping: () => Date.now() - typedAt < TYPING_MS,
  })

  const queue = createSaveQueue({
    label: `Editor of ${hostPath}`,
    save,
    onStatus(status, detail) {
      hasFailed = status === 'error'
      if (hasFailed) keep()
      options.onStatus(status, detail)
    },
  })

  const unsaved = () => (sinceSave ? pending.compose(sinceSave) : pending)
  function keep() {
    if (unsaved().empty) return keeper?.forget()
    return keeper?.keep(() => ({
      baseVersion: disk.version,
      edits: unsaved().toJSON() as unknown,
      ...((hasFailed || disk.doc.length <= SMALL_BASE_CHARS) && { base: fileText(disk) }),
    }))
  }

  async function save() {
    const doc = screen.doc()
    if (!disk.isOtherForm && doc.eq(disk.doc)) {
      pending = ChangeSet.empty(doc.length)
      keep()
      return options.onStatus('saved')
    }
    if (isReadOnly) throw new Error(CANT_SAVE_TEXT_FORMAT)
    options.onStatus('saving')
    const [before, edits] = [disk, pending]
    sinceSave = ChangeSet.empty(doc.length)
    const endSave = () => {
      const typed = sinceSave ?? ChangeSet.empty(doc.length)
      sinceSave = undefined
      return typed
    }
    const answer = await write(doc).catch((error: unknown) => {
      pending = edits.compose(endSave())
      throw error
    })
    if (!answer.ok) {
      pending = edits.compose(endSave())
      const read = await readWhole({ ...answer, saveable: true })
      if (read) await takeIn(read)
      return queue.schedule(read ? SAVE_AGAIN_MS : LOOK_AGAIN_MS)
    }
    writer.saved(answer.version, { before, edits })
    disk = diskText(before, doc, answer.version)
    pending = endSave()
    keep()
    options.onStatus('saved')
    if (!isDestroyed && !pending.empty) queue.schedule()
    return undefined
  }

  const wholeOf = (doc: Text) =>
    fileText({ bom: disk.bom, lineBreak: disk.lineBreak, body: doc.sliceString(0, doc.length, disk.lineBreak) })

  function write(doc: Text) {
    const content = disk.isOtherForm || doc.length <= SENT_WHOLE_CHARS ? wholeOf(doc) : fileEdits(disk, disk.doc, pending)
    return writer.write({ baseVersion: disk.version, content })
  }

  async function pull() {
    if (isDestroyed) return
    const begun = performance.now()
    const newer = await files.readNewer(hostPath, disk.version).catch((error: unknown) => {
      if (error instanceof ORPCError && error.code === 'TOO_LARGE' && unsaved().empty) options.onTooLarge()
      throw error
    })
    const took = performance.now() - begun
    restsUntil = disk.doc.length > READ_AT_ONCE_CHARS ? begun + took + Math.min(RESTS * took, LONGEST_REST_MS) : 0
    const read = newer && (await readWhole(newer))
    if (isDestroyed || read === null) return
    if (!read) {
      clearTimeout(lookingAgain)
      lookingAgain = setTimeout(() => void queue.pull(pull), LOOK_AGAIN_MS)
      return
    }
    if (!read.saveable) {
      isReadOnly = true
      onUnsaveable()
      // Otherwise unsaved typing would have nowhere to go.
      if (!pending.empty) return
    } else isReadOnly = options.readOnly
    await takeIn(read)
  }

  async function takeIn({ content, version }: ReadText) {
    if (version === disk.version) return
    await screen.composed()
    const unread = Date.now() - typedAt < UNREAD_MS ? writer.unreadBy(version) : []
    const inFile = textForm(content)
    const { changes, edits, from, written } = findWritersBase({ disk, pending, unread, written: inFile })
    const { overlaps, theirsOnScreen, unsaved: rebased } = rebase(changes, edits)
    const isNewForm = written.lineBreak !== from.lineBreak
    disk = diskText(written, changes.apply(from.doc), version, written.lineBreak !== inFile.lineBreak)
    pending = rebased
    writer.forgetSaves()
    screen.takeIn(theirsOnScreen)
    keep()
    const at = firstChangeOf(theirsOnScreen)
    if (at !== undefined || isNewForm) onExternalChange({ at: at ?? 0, overlapped: overlaps > 0 })
    if (!pending.empty) queue.schedule()
  }

  return {
    edited(changes) {
      typedAt = Date.now()
      if (sinceSave) sinceSave = sinceSave.compose(changes)
      else pending = pending.compose(changes)
      keep()
      queue.schedule()
    },
    async pull({ isChosen } = {}) {
      if (isChosen) writer.forgetSaves()
      const rest = restsUntil - performance.now()
      if (isChosen || rest <= 0) return queue.pull(pull)
      clearTimeout(lookingAgain)
      lookingAgain = setTimeout(() => void queue.pull(pull), rest)
    },
    flush: queue.flush,
    saveAgain() {
      writer.bringBack()
      queue.schedule(0)
    },
    placeLeft: (left) => changesLeft(left, screen.doc(), { text: fileText(disk), version: disk.version }),
    async destroy() {
      await queue.flush()
      isDestroyed = true
      writer.end()
      clearTimeout(lookingAgain)
      queue.cancel()
      keeper?.end()
    },
  }
}

/** `text` is only built when it has to be compared with another writer's. */
function diskText({ bom, lineBreak }: TextForm, doc: Text, version: string, isOtherForm = false): DiskText {
  let body: string | undefined
  return {
    bom,
    doc,
    isOtherForm,
    lineBreak,
    version,
    get body() {
      return (body ??= doc.sliceString(0, doc.length, lineBreak))
    },
  }
}

function firstChangeOf(changes: ChangeSet): number | undefined {
  let first: number | undefined
  changes.iterChangedRanges((_from, _to, newFrom) => (first ??= newFrom))
  return first
}

import { ChangeSet, Text } from '@codemirror/state'
import { createFileSession, type FileSession, type FileSessionOptions } from '../../../common/files/live/file-session.ts'
import { mayBeCut } from '../../../common/files/live/read-whole.ts'
import type { ReadText, TextFiles } from '../../../common/files/live/text-files.ts'
import type { UnsavedEdits } from '../../../common/files/live/unsaved-edits.ts'
import { changesLeft } from './merge/left-edits.ts'
import { rebase } from '../../../../shared/text-merge/rebase.ts'
import { changesBetween } from '../../../../shared/text-merge/line-diff.ts'
import { changesOfWriter, mergeWithSaves } from '../../../../shared/text-merge/written-text.ts'
import { fileEdits, fileText, textForm, type FormedText, type TextForm } from '../../../../shared/text-merge/text-form.ts'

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
  /** The other writer's text, if it couldn't be merged and the person's stays. */
  refused?: string
}

type LiveTextOptions = FileSessionOptions & {
  initial: ReadText
  onExternalChange: (change: ExternalChange) => void
  screen: TextScreen
}

export type LiveText = Omit<FileSession, 'edited' | 'keep'> & {
  /** Must be called with every change that the person makes. */
  edited: (changes: ChangeSet) => void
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

/** Keeps a document and its file in sync while the person types and others write to the file. */
export function createLiveText({ initial, onExternalChange, screen, ...options }: LiveTextOptions): LiveText {
  let disk = diskText(textForm(initial.content), screen.doc(), initial.version)
  /** The person's unsaved edits, as changes from the file's text to the document. */
  let pending = ChangeSet.empty(screen.doc().length)
  /** What was typed since the current save began. */
  let sinceSave: ChangeSet | undefined
  const unsaved = () => (sinceSave ? pending.compose(sinceSave) : pending)

  const wholeOf = (doc: Text) =>
    fileText({ bom: disk.bom, lineBreak: disk.lineBreak, body: doc.sliceString(0, doc.length, disk.lineBreak) })

  const { keep: _keep, ...session } = createFileSession<{ before: string }>(
    {
      version: () => disk.version,
      whole: () => wholeOf(screen.doc()),
      isCut: (content) =>
        mayBeCut(content, {
          text: () => fileText(disk),
          end: (chars) => disk.doc.sliceString(Math.max(0, disk.doc.length - chars), disk.doc.length, disk.lineBreak),
        }),
      isUnsaved: () => !unsaved().empty,
      unsavedEdits: ({ hasFailed }) => ({
        baseVersion: disk.version,
        edits: unsaved().toJSON() as unknown,
        ...((hasFailed || disk.doc.length <= SMALL_BASE_CHARS) && { base: fileText(disk) }),
        ...(hasFailed && { content: disk.isOtherForm ? wholeOf(screen.doc()) : fileEdits(disk, disk.doc, unsaved()) }),
      }),
      nextSave() {
        const doc = screen.doc()
        if (!disk.isOtherForm && doc.eq(disk.doc)) {
          pending = ChangeSet.empty(doc.length)
          return undefined
        }
        const [before, edits] = [disk, pending]
        sinceSave = ChangeSet.empty(doc.length)
        const typedMeanwhile = () => {
          const typed = sinceSave ?? ChangeSet.empty(doc.length)
          sinceSave = undefined
          return typed
        }
        return {
          content: disk.isOtherForm || doc.length <= SENT_WHOLE_CHARS ? wholeOf(doc) : fileEdits(disk, disk.doc, pending),
          written(version) {
            disk = diskText(before, doc, version)
            pending = typedMeanwhile()
            return { before: fileText(before) }
          },
          refused: () => void (pending = edits.compose(typedMeanwhile())),
        }
      },
      async takeIn({ content, version }, unread) {
        await screen.composed()
        const inFile = textForm(content)
        const before = unread.map((save) => save.before)
        const both = before.length
          ? mergeWithSaves({ before, last: fileText(disk), ours: wholeOf(screen.doc()), theirs: content })
          : undefined
        if (both) {
          disk = diskText(inFile, Text.of(inFile.body.split(inFile.lineBreak)), version)
          const theirsOnScreen = changesBetween(screen.doc().toString(), both.text, '\n')
          pending = changesBetween(disk.doc.toString(), both.text, '\n')
          screen.takeIn(theirsOnScreen)
          onExternalChange({ at: firstChangeOf(theirsOnScreen) ?? 0, overlapped: false, ...(!both.isMerged && { refused: content }) })
          return
        }
        const { changes, written } = changesOfWriter(disk, inFile, { isEdited: !pending.empty })
        const { overlaps, theirsOnScreen, unsaved: rebased } = rebase(changes, pending)
        const isNewForm = written.lineBreak !== disk.lineBreak
        disk = diskText(written, changes.apply(disk.doc), version, written.lineBreak !== inFile.lineBreak)
        pending = rebased
        screen.takeIn(theirsOnScreen)
        const at = firstChangeOf(theirsOnScreen)
        if (at !== undefined || isNewForm) onExternalChange({ at: at ?? 0, overlapped: overlaps > 0 })
      },
    },
    options,
  )

  return {
    ...session,
    edited(changes) {
      if (sinceSave) sinceSave = sinceSave.compose(changes)
      else pending = pending.compose(changes)
      session.edited()
    },
    placeLeft: (left) => changesLeft(left, screen.doc(), { text: fileText(disk), version: disk.version }),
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

import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type Noted, notedVersions, type OwnVersion, stretchOf } from '../noted-versions.ts'
import { foldersAround } from '../places/on-disk.ts'
import { versionRecords } from '../version-records.ts'

/** This computer's notes of what a chat's replies did, all in today's form. For replies of older builds there are only the chat's own records. */
export async function notesOf(chatId: ChatId): Promise<Noted[]> {
  // More can have been read of a turn's journal since. It happened when the turn did.
  const latest = new Map<string | number, Noted>()
  for (const [index, note] of (await notedVersions(chatId)).entries()) latest.set(stretchOf(note) ?? index, note)
  const notes = Array.from(latest.values())
  const noted = new Set(notes.map(({ reply }) => reply))
  const records = (await versionRecords(chatId)).filter(({ device, messageId }) => device === thisDevice() && !noted.has(messageId))
  return [
    ...Array.from(
      Map.groupBy(records, ({ messageId }) => messageId),
      ([reply, own]) => {
        const [handedOver, found] = ['reply', 'original'].map((wanted) => own.filter(({ kind }) => kind === wanted))
        const files = found.map((version) => withWhatWasLeft({ ...version, hostPath: version.file }, handedOver))
        return { reply, kind: 'original', files }
      },
    ),
    ...notes.map((note) => (note.kind === 'original' && !note.journal ? inTodaysForm(note, notes) : note)),
  ]
}

function inTodaysForm(note: Noted, notes: readonly Noted[]): Noted {
  // What may have been somebody else's doing is never undone.
  const isSure = ({ isUnsure }: { isUnsure?: boolean | undefined }) => !isUnsure
  const sure = { ...note, files: note.files.filter(isSure), made: note.made?.filter(isSure), moved: note.moved?.filter(isSure) }
  const handedOver = notes.flatMap(({ files, kind, reply }) => (kind === 'reply' && reply === note.reply ? files : []))
  return { ...sure, files: sure.files.map((file) => withWhatWasLeft(withReplaced(file, sure), handedOver)) }
}

/** Earlier builds didn't say that a changed file was gone if the turn had put something else in its place. */
function withReplaced(file: OwnVersion, { made = [], moved = [] }: Noted): OwnVersion {
  const { hostPath, real = hostPath, found = real } = file
  const arrivals = new Map(moved.map(({ from, to }) => [to, from]))
  for (const { left, real: at } of made) if (left !== null) arrivals.set(at, '')
  const around = foldersAround(real).find((each) => arrivals.has(each))
  const isSame = around === undefined || arrivals.get(around) + real.slice(around.length) === found
  return isSame ? file : { ...file, left: null }
}

type Left = Pick<OwnVersion, 'hostPath' | 'left'>
/** Fills in how a turn left a file that its reply handed over: as that version. */
function withWhatWasLeft<File extends Left>(file: File, handedOver: readonly Pick<OwnVersion, 'hash' | 'hostPath'>[]): File {
  if (file.left !== undefined) return file
  const own = handedOver.findLast(({ hostPath }) => hostPath === file.hostPath)
  return own ? { ...file, left: own.hash } : file
}

/*
 * Checks the planning, wording, grouping and running of an undo with made-up paths, without
 * touching a disk. Plans are built as plain objects and passed through `filesGoingBack`, whose
 * result `undoDescription` turns into the button's words. Where several replies occur, the latest
 * comes first, as `filesGoingBack` expects.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { filesGoingBack, undoEach, undoDescription } from './files-going-back.ts'
import { groupsGoingBack } from './groups-going-back.ts'

/**
 * `to` equals `file`, so this is a change in place: neither a move nor a new file.
 */
const goesBack = (file: string) => ({ copy: `${file}.kept`, file, to: file })
const stays = (file: string) => ({ file, name: path.basename(file), reason: 'Changed since' })

test('a file that two replies with a shared footer changed is not listed as staying, unlike one of the same name elsewhere', () => {
  const [plan, songs] = ['/choir/plan.txt', '/choir/songs.txt'].map(goesBack)
  const later = { back: [plan], isUndone: false, stay: [] }
  const earlier = { back: [songs], isUndone: false, stay: ['/choir/plan.txt', '/choir/tour.txt', '/band/plan.txt'].map(stays) }
  // `/choir/plan.txt` is left out of `stay` because it is in `back`. The match is by full path, so
  // `/band/plan.txt` remains despite its equal name.
  expect(filesGoingBack([later, earlier])).toEqual({
    back: [plan, songs],
    isUndone: false,
    stay: [{ reason: 'Changed since', files: [{ name: 'tour.txt' }, { name: 'plan.txt' }] }],
  })
})

test('a file of which some stays as the person has changed it is named, with what it held before the first of the replies', () => {
  const back = (opens: string) => [{ ...goesBack('/book/1.md'), isPart: true, opens }]
  // Both entries have the same path, so the last one, from the earliest reply, wins and `opens` is
  // `/kept/1`.
  const { stay } = filesGoingBack([back('/kept/2'), back('/kept/1')].map((each) => ({ back: each, isUndone: false, stay: [] })))
  expect(stay).toEqual([{ reason: 'Except for what has changed since', files: [{ name: '1.md', opens: '/kept/1', isEarlier: true }] }])
})

test('if nothing can go back, the footer says why, as long as that is the same for all files', () => {
  const [plan, songs] = ['/choir/plan.txt', '/choir/songs.txt'].map(stays)
  const words = (...stay: (typeof plan)[]) => undoDescription(filesGoingBack([{ back: [], isUndone: false, stay }]))
  // Two files with one reason form one group, whose reason is shown. Two reasons form two groups,
  // which leaves only the general words.
  expect([words(plan, songs), words(plan, { ...songs, reason: 'Moved or removed since' })]).toEqual(['Changed since', 'Can’t be undone'])
})

test('the footer says what is restored, and a new folder with its content', () => {
  const made = { file: '/choir/new', to: null, isFolder: true }
  const words = (...back: ReturnType<typeof filesGoingBack>['back']) =>
    undoDescription(filesGoingBack([{ back, isUndone: false, stay: [] }]))
  const [plan, song] = ['/choir/plan.txt', '/choir/new/song.txt'].map(goesBack)
  // In the first case `made` is dropped because `song` lies directly in it, leaving 2 files. In
  // the last nothing lies in it, so a folder and a file count as 2 items.
  expect([words(plan, song, made), words(plan), words(made), words(made, plan)]).toEqual([
    'Undo 2 files',
    'Undo 1 file',
    'Undo 1 folder',
    'Undo 2 items',
  ])
})

test('files are grouped by folder and by what happened, and hundreds of folders by the one around them', () => {
  const words = (...files: Parameters<typeof groupsGoingBack>[0]) =>
    groupsGoingBack(files).map(({ files: { length }, label, what }) => `${label}: ${length} ${what}`)
  const trip = [
    { file: '/me/trip/photos/trip 1.jpg', to: '/me/trip/photos/1.jpg' },
    { file: '/me/trip/photos/trip 2.jpg', to: '/me/trip/photos/2.jpg' },
    { file: '/me/trip/photos/map.pdf', to: '/me/map.pdf' },
    { file: '/me/.local/share/Trash/files/old.pdf', to: '/me/trip/old.pdf' },
    { file: '/me/trip/letters/1.txt', to: null },
    { file: '/me/trip/letters/plan.txt', to: '/me/trip/letters/plan.txt', isGone: true },
    goesBack('/me/letters/old.txt'),
  ]
  // Two folders are labelled `letters`, so each gets its parent's name in front. Folders are
  // sorted by path, while groups within one keep the order of their first file.
  const grouped = [
    'Trash: 1 moved',
    'me/letters: 1 changed',
    'trip/letters: 1 new',
    'trip/letters: 1 deleted',
    'photos: 2 renamed',
    'photos: 1 moved',
  ]
  expect(words(...trip)).toEqual(grouped)
  // Going into `src` would show 504 folders, the 4 others and its 500, which is above the limit of
  // 12. So it stands for all of them.
  const shop = Array.from({ length: 500 }, (_, number) => goesBack(`/me/shop/src/${number}/lib/${number}.ts`))
  expect(words(...shop, ...trip)).toEqual(grouped.toSpliced(2, 0, 'src: 500 changed'))
})

test('if one of several replies cannot be undone, the others are, and nothing restored is shown as a failure', async () => {
  const [later, earlier] = ['/choir/plan.txt', '/choir/songs.txt'].map((file) => ({ back: [goesBack(file)], isUndone: false, stay: [] }))
  const locked = new Error('It is read-only.')
  const reasonOf = (cause: unknown) => (cause as Error).message
  const undo = async (reply: typeof later) =>
    reply === later ? Promise.reject(locked) : { refused: [], restored: ['songs.txt'], trashed: [] }
  expect(await undoEach([later, earlier], { reasonOf, undo })).toEqual({
    refused: [{ name: 'plan.txt', reason: 'It is read-only.' }],
    restored: ['songs.txt'],
    trashed: [],
  })
  // With nothing restored or trashed, the very error that `undo` rejected with comes out.
  await expect(undoEach([later], { reasonOf, undo })).rejects.toBe(locked)
})

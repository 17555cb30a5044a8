/*
 * Plays through replies during or after which a person, or another program, works in the same
 * folder. The strings given to `programs.turn` are the agent's commands, and the functions between
 * them are what others do meanwhile, so their order is the order of events. Most tests then look
 * at `offer`, which tells what would go back and what stays and why, call `undo`, and compare
 * names and contents in the temporary folder. The rule behind them is that Undo takes back the
 * agent's work and keeps the person's.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
} from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { moving } from '../../base/files/moves.ts'
import { fileVersionHistory } from '../version-history.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

// Agents' commands and a person in the same folder.

let programs: Programs
const at = (name: string) => programs.at(name)
const read = (name: string) => readFileSync(at(name), 'utf8')
const put = (files: Record<string, string>) => programs.put(files)
/**
 * Folders are entries of their own here, so a folder that is left over or missing also fails a
 * comparison.
 */
const names = () => readdirSync(programs.folder, { recursive: true, encoding: 'utf8' }).toSorted()
/** What the person does in the app's file browser. */
const move = (from: string, to: string) =>
  moving({ from: at(from), to: at(to), kind: 'moved', by: 'person' }, async () => renameSync(at(from), at(to)))

beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

test('notes over which an agent went twice with sed come back under their own names, and none goes to the trash', async () => {
  const notes = Object.fromEntries(Array.from({ length: 10 }, (_, index) => [`chapter ${index}.md`, `Once upon a time, ${index}\n`]))
  put(notes)
  // `sed -i` writes a new file and renames it over the old one, so each note is replaced twice.
  // Undo has to follow it through both replacements to the first text.
  const reply = await programs.turn('sed -i s/Once/Twice/ *.md', 'sed -i s/time/while/ *.md')
  expect((await reply.offer())?.back.map(({ file, to }) => [path.basename(file), to])).toEqual(names().map((name) => [name, at(name)]))
  expect(await reply.undo()).toEqual({ restored: names(), trashed: [], refused: [] })
  expect(Object.fromEntries(names().map((name) => [name, read(name)]))).toEqual(notes)
  expect(programs.trashed()).toEqual([])
})

test('what the person saves between an agent’s commands stays where they saved it', async () => {
  put({ 'plan.md': 'one\n\ntwo\n\nthree\n', 'list.bin': 'old\0' })
  // In `plan.md` the agent's and the person's edits are on different lines, so only `1` and `2`
  // turn back and `three and a half` stays. `list.bin` has no lines to merge: it goes from old to
  // new, mine and yours, and Undo returns to `mine`, the last content that wasn't the agent's.
  const reply = await programs.turn(
    'sed -i s/one/1/ plan.md; sed -i s/old/new/ list.bin',
    () => put({ 'plan.md': '1\n\ntwo\n\nthree and a half\n', 'list.bin': 'mine\0' }),
    'sed -i s/two/2/ plan.md; sed -i s/mine/yours/ list.bin',
  )
  // Made after the reply ended, so it must neither be touched nor show up in the offer.
  put({ 'more.md': 'mine' })
  expect((await reply.offer())?.stay).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect([names(), read('plan.md'), read('list.bin')]).toEqual([
    ['list.bin', 'more.md', 'plan.md'],
    'one\n\ntwo\n\nthree and a half\n',
    'mine\0',
  ])
})

describe.each([
  ['the file', 'rm notes/plan.txt'],
  ['the folder around it', 'rm -r notes'],
])('what a command had overwritten before the person wrote there and the agent removed %s', (_, remove) => {
  const FOUND = 'one\ntwo\n'
  // The order matters: the file exists, the agent overwrites it, the person saves `mine` over
  // that, and the agent removes the result. Undo thus has two contents to bring back to one place,
  // `FOUND` and the person's. `echo` adds a line break to `text`.
  const turn = (mine: string, text = 'new') => {
    put({ 'notes/plan.txt': FOUND })
    return programs.turn(`echo '${text}' > notes/plan.txt`, () => put({ 'notes/plan.txt': mine }), remove)
  }

  test('comes back around the person’s words', async () => {
    const reply = await turn('new\nmine\n')
    await reply.undo()
    // The agent's line `new` turns back into `one` and `two`, and the person's line after it is
    // kept, which gives three lines. Nothing is left to undo then.
    expect([read('notes/plan.txt'), (await reply.offer())?.isUndone]).toEqual([`${FOUND}mine\n`, true])
  })

  test.each([
    ['had replaced all of it', 'mine\n', 'new'],
    ['had written in the same lines', 'new\nmine\nplan\n', 'new\nold\nplan'],
  ])('is a version of the file if the person %s', async (_case, mine, text) => {
    // Here the two can't be merged: the person either kept nothing of the agent's text or changed
    // a line inside it. Their text goes back to the place, and `FOUND` can still be opened from
    // the offer and is among the file's versions.
    const reply = await turn(mine, text)
    await reply.undo()
    const history = await fileVersionHistory({ chatId: programs.turns.chatId, path: at('notes/plan.txt') })
    const [told] = (await reply.offer())?.stay ?? []
    expect([read('notes/plan.txt'), told.reason, readFileSync(told.opens ?? '', 'utf8')]).toEqual([mine, 'Changed since', FOUND])
    expect(history?.versions.map(({ copy = '' }) => readFileSync(copy, 'utf8'))).toContain(FOUND)
  })
})

test('what an agent removed is told of if the person has moved something else to its place meanwhile', async () => {
  put({ 'plan.txt': 'mine', 'other.txt': 'other', 'songs/a.txt': 'a', 'more/b.txt': 'b' })
  // The person's moves fill both places that the agent has just emptied, one with a file and one
  // with a folder. The final `true` makes this happen while the reply still runs.
  const reply = await programs.turn(
    'rm -r plan.txt songs',
    async () => {
      await move('other.txt', 'plan.txt')
      await move('more', 'songs')
    },
    'true',
  )
  const taken = ['plan.txt', 'songs'].map((name) => ({ name, reason: 'Something else is in its place', opens: expect.any(String) }))
  expect(await reply.offer()).toMatchObject({ back: [], stay: taken })
  expect([names(), read('plan.txt'), read('songs/b.txt')]).toEqual([['plan.txt', 'songs', 'songs/b.txt'], 'other', 'b'])
  // Once the person has moved their things aside, the places are free and the same reply can be
  // undone in full.
  for (const name of ['plan.txt', 'songs']) await move(name, `my ${name}`)
  await reply.undo()
  expect([read('plan.txt'), read('songs/a.txt'), read('my plan.txt'), read('my songs/b.txt')]).toEqual(['mine', 'a', 'other', 'b'])
})

test.each([
  ['does nothing more', 'true'],
  ['writes there, too', 'echo new > notes/b.md'],
  ['removes it again', 'rm -r notes'],
])('a folder that an agent removed comes back around what the person has saved there since if the agent then %s', async (_, next) => {
  put({ 'notes/a.md': 'a', 'notes/b.md': 'b', 'notes/more/c.md': 'c' })
  // The person's `mine.md` makes the folder anew. If the agent then removes it again, the contents
  // come from two removals, and Undo has to put both into one folder.
  const reply = await programs.turn('rm -r notes', () => put({ 'notes/mine.md': 'mine' }), next)
  expect(await reply.offer()).toMatchObject({ stay: [] })
  await reply.undo()
  const texts = ['a.md', 'b.md', 'mine.md', 'more/c.md'].map((name) => read(`notes/${name}`))
  expect([texts, (await reply.offer())?.isUndone]).toEqual([['a', 'b', 'mine', 'c'], true])
})

test('what an agent removed is told of if the person has saved a new file in its place meanwhile', async () => {
  put({ 'plan.md': 'old' })
  // Unlike a file moved there, one saved in the same place counts as a change of the old file, so
  // the reason is `Changed since`. The old text can still be opened.
  const reply = await programs.turn('rm plan.md', () => put({ 'plan.md': 'mine' }), 'true')
  const [told] = (await reply.offer())?.stay ?? []
  expect([told.reason, readFileSync(told.opens ?? '', 'utf8'), read('plan.md')]).toEqual(['Changed since', 'old', 'mine'])
})

test.each([
  ['while the reply runs', true, ''],
  ['that the agent has removed', true, '; rm -r notes'],
  ['after the reply', false, ''],
])('a reply can be undone also if the person has put a file in the place of a folder %s', async (_, isBetween, remove) => {
  put({ 'plan.md': 'old', 'notes/a.md': 'a' })
  // `force` is needed for the case in which the agent has already removed `notes`, since `rmSync`
  // would throw otherwise.
  const replace = () => {
    rmSync(at('notes'), { recursive: true, force: true })
    put({ notes: 'mine' })
  }
  const change = `echo new > plan.md; echo b > notes/a.md${remove}`
  const reply = await programs.turn(change, ...(isBetween ? [replace, 'true'] : []))
  if (!isBetween) replace()
  // Only one thing is held back. The undo must go on past it, so `plan.md` still gets its old text
  // while the person's file `notes` stays.
  expect((await reply.offer())?.stay).toHaveLength(1)
  await reply.undo()
  expect([read('plan.md'), read('notes')]).toEqual(['old', 'mine'])
})

test.each([
  ['changes it there', 'echo new > made/plan.txt', 'made/plan.txt'],
  ['removes the folder', 'rm -r made', 'plan.txt'],
  ['changes it where they have moved it next, and removes the folder', 'echo new > my.txt; rm -r made', 'my.txt'],
])('what the person moves into a folder that an agent has made comes back if the agent then %s', async (_, command, place) => {
  put({ 'plan.txt': 'mine' })
  const reply = await programs.turn(
    'mkdir made',
    async () => {
      await move('plan.txt', 'made/plan.txt')
      // Only the third case moves the file on, out of the folder that the agent is about to
      // remove.
      if (place === 'my.txt') await move('made/plan.txt', place)
    },
    command,
  )
  await reply.undo()
  // `plan.txt` sorts after `made/plan.txt` and `my.txt`. In those two cases the check of the last
  // name therefore also fails if Undo puts the file back to where it was before the person moved
  // it.
  expect([names().at(-1), read(place)]).toEqual([place, 'mine'])
})

test('what the person moves out of a folder that an agent has renamed stays where they put it', async () => {
  put({ 'songs/a.txt': 'a', 'songs/b.txt': 'b' })
  // The folder gets its old name back with `b.txt` in it, while `mine.txt` has left it and isn't
  // pulled along.
  const reply = await programs.turn('mv songs lieder', () => move('lieder/a.txt', 'mine.txt'), 'true')
  await reply.undo()
  expect(names()).toEqual(['mine.txt', 'songs', 'songs/b.txt'])
})

test.each([
  ['while it went on', true],
  ['after that', false],
])(
  'what the person has named and moved of what an agent had sorted or made stays so, and is told of, if they did it %s',
  async (_, isBetween) => {
    put({ 'DCIM/1.jpg': '1', 'DCIM/2.jpg': '2', 'DCIM/3.jpg': '3', 'best/0.jpg': '0' })
    const nameAndMove = async () => {
      await move('2022/1.jpg', '2022/Oma.jpg')
      await move('2022/2.jpg', 'best/2.jpg')
      await move('list.txt', 'my list.txt')
    }
    const reply = await programs.turn('mkdir 2022 && mv DCIM/* 2022; echo new > list.txt', ...(isBetween ? [nameAndMove, 'true'] : []))
    if (!isBetween) await nameAndMove()
    // The names are the ones that the person has given, since `move` goes through `moving` and the
    // new places can be found.
    const stay = ['Oma.jpg', '2.jpg', 'my list.txt'].map((name) => ({ name, reason: 'Moved or removed since' }))
    expect((await reply.offer())?.stay).toMatchObject(stay)
    await reply.undo()
    // Only `3.jpg` was left where the agent had put it, so it alone goes back. `2022` has to stay
    // for `Oma.jpg`, although the agent made it.
    expect(names()).toEqual(['2022', '2022/Oma.jpg', 'DCIM', 'DCIM/3.jpg', 'best', 'best/0.jpg', 'best/2.jpg', 'my list.txt'])
    expect((await reply.offer())?.back).toEqual([])
  },
)

test('what another program renames while an agent still sorts is told of, and goes back once it has its name again', async () => {
  put({ 'DCIM/1.jpg': '1', 'DCIM/2.jpg': '2' })
  // This is a plain `renameSync` without `moving`, so the offer below names the picture `1.jpg`,
  // as the agent had left it, and not `Winter.jpg`.
  const reply = await programs.turn('mkdir 2022 && mv DCIM/* 2022', () => renameSync(at('2022/1.jpg'), at('2022/Winter.jpg')), 'true')
  expect((await reply.offer())?.stay).toMatchObject([{ name: '1.jpg', reason: 'Moved or removed since' }])
  await reply.undo()
  expect(names()).toEqual(['2022', '2022/Winter.jpg', 'DCIM', 'DCIM/2.jpg'])
  renameSync(at('2022/Winter.jpg'), at('2022/1.jpg'))
  // The first undo did only part of the work. The second one picks up the rest, including the
  // folder `2022`, which is empty once `1.jpg` has left it.
  await reply.undo()
  expect(names()).toEqual(['DCIM', 'DCIM/1.jpg', 'DCIM/2.jpg'])
})

test.each([
  ['that only moved them', 'true', ['1.md', '2.md']],
  ['that wrote in them, too,', 'sed -i s/note/letter/ notes/*', ['1.md', '2.md']],
  ['that wrote in them, too, and of which one was moved again,', 'for each in notes/*; do echo more >> $each; done', ['1.md']],
])('a sorting of notes %s can be undone also if others had sorted them again when Undo was pressed first', async (_, write, again) => {
  const notes = { '2025/1.md': 'note 1\n', '2025/2.md': 'note 2\n' }
  put({ ...notes, 'by year/0.md': 'note 0\n' })
  const reply = await programs.turn(`mkdir notes && mv 2025/* notes && ${write}`)
  for (const name of again) await move(`notes/${name}`, `by year/${name}`)
  expect((await reply.offer())?.stay).toMatchObject(again.map((name) => ({ name, reason: 'Moved or removed since' })))
  // A rejection is ignored, as what counts is that this early attempt uses nothing up: the offer
  // must name the same notes afterwards.
  await reply.undo().catch(() => undefined)
  expect((await reply.offer())?.stay).toMatchObject(again.map((name) => ({ name, reason: 'Moved or removed since' })))
  // The early undo may have removed `notes`. With `recursive`, `mkdirSync` also accepts that it
  // still exists.
  mkdirSync(at('notes'), { recursive: true })
  for (const name of again) await move(`by year/${name}`, `notes/${name}`)
  await reply.undo()
  expect(Object.fromEntries(Object.keys(notes).map((name) => [name, read(name)]))).toEqual(notes)
  expect((await reply.offer())?.isUndone).toBe(true)
})

test('what the person has named stays so, whichever of the replies that had moved it before is undone', async () => {
  put({ 'DCIM/1.jpg': '1', 'DCIM/2.jpg': '2' })
  const first = await programs.turn('mkdir 2022 && mv DCIM/* 2022')
  const second = await programs.turn('mkdir best && mv 2022/* best')
  await move('best/1.jpg', 'best/Oma.jpg')
  // `first` is undone both before and after `second`, so one run covers the wrong order and the
  // right one. `2.jpg` must get all the way back to `DCIM`, and `Oma.jpg` must not move in any
  // step.
  for (const reply of [first, second, first]) await reply.undo().catch(() => undefined)
  expect(names().filter((name) => name.endsWith('.jpg'))).toEqual(['DCIM/2.jpg', 'best/Oma.jpg'])
})

test('what an agent has overwritten in a folder that it had made is told of if that is gone', async () => {
  put({ 'plan.txt': 'mine' })
  const reply = await programs.turn(
    'mkdir made',
    () => renameSync(at('plan.txt'), at('made/plan.txt')),
    'echo new > made/plan.txt',
    () => rmSync(at('made'), { recursive: true }),
    'true',
  )
  // The folder comes first in the list, then the file that was in it. The person's text survives
  // although both are gone from the disk.
  const [folder, told] = (await reply.offer())?.stay ?? []
  expect([folder?.name, told?.name, readFileSync(told?.opens ?? '', 'utf8')]).toEqual(['made', 'plan.txt', 'mine'])
})

test('what the person puts in the place of a file that an agent had changed is in the trash if the agent then removes it', async () => {
  put({ 'plan.txt': 'old', 'mine.txt': 'mine', 'other.txt': 'other' })
  const reply = await programs.turn(
    'echo more >> plan.txt',
    async () => {
      await move('other.txt', 'list.txt')
      // `plan.txt` is now another file than the one the agent wrote to. Undo must bring back this
      // one, `mine`, and not go on to `old`, which belonged to the file before it.
      renameSync(at('mine.txt'), at('plan.txt'))
    },
    'rm plan.txt',
  )
  await reply.undo()
  expect(read('plan.txt')).toBe('mine')
})

test('what an agent removes is in the trash although the person has removed the folder in which it had been before', async () => {
  put({ 'box/notes/a.txt': 'mine' })
  await programs.turn(
    'true',
    async () => {
      await move('box/notes', 'notes')
      // `rmdirSync` only removes empty folders, so it has to come after the move.
      rmdirSync(at('box'))
    },
    'rm -r notes',
  )
  expect(readFileSync(path.join(programs.trash, 'files/notes/a.txt'), 'utf8')).toBe('mine')
})

test('nothing is lost of a folder that was away for a moment and in which the person has worked since', async () => {
  put({ 'notes/a.md': 'a', 'notes/b.md': 'b' })
  // The first command replaces `notes` with a copy of itself, so the files there are new ones with
  // the same texts. Undo must not swap the old folder back in, as `my a` and `my c` exist only in
  // the new one. Of the files, only `b.md` has to change back.
  const reply = await programs.turn(
    'cp -r notes copy && rm -r notes && mv copy notes',
    () => put({ 'notes/a.md': 'my a', 'notes/c.md': 'my c' }),
    'echo b2 > notes/b.md',
  )
  await reply.undo()
  expect([names(), read('notes/a.md'), read('notes/b.md'), read('notes/c.md')]).toEqual([
    ['notes', 'notes/a.md', 'notes/b.md', 'notes/c.md'],
    'my a',
    'b',
    'my c',
  ])
})

/**
 * The name and address are given with each call, so commits don't depend on the git settings of
 * the computer.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-C', programs.folder, '-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', ...args], { encoding: 'utf8' })

test.each([
  ['while the reply ran', true],
  ['after the reply', false],
])('a repository in which the person has committed %s keeps all commits', async (_, isBetween) => {
  put({ 'a.txt': 'a\n', 'b.txt': 'b\n' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'one')
  const commit = () => {
    put({ 'b.txt': 'my b\n' })
    git('commit', '-qam', 'by the person')
  }
  const agents = 'echo a2 > a.txt && git -c user.name=a -c user.email=a@b.org commit -qam "by the agent"'
  // If the person commits in between, the agent goes on to stage `c.txt`, so both have written to
  // `.git` in turns.
  const reply = await programs.turn(agents, ...(isBetween ? [commit, 'echo c > c.txt && git add c.txt'] : []))
  if (!isBetween) commit()
  expect((await reply.offer())?.stay).toMatchObject([{ name: '.git', reason: 'Changed since' }])
  await reply.undo()
  // `fsck` prints nothing if the repository is sound. `a.txt` has its old text again although the
  // agent's commit stays, so the next commit has a change to record.
  expect([git('fsck', '--full', '--no-dangling'), read('a.txt'), read('b.txt')]).toEqual(['', 'a\n', 'my b\n'])
  git('commit', '-qam', 'next')
  expect(git('log', '--format=%s').split('\n')).toEqual(['next', 'by the person', 'by the agent', 'one', ''])
})

test('a write-protected folder that an agent removed comes back as it was, and so does a file with two names', async () => {
  put({ 'closed/in/a.txt': 'a', 'one.txt': 'old' })
  // Both names lead to one file. `echo >` writes into it without replacing it, so `two.txt`
  // changes as well, and Undo must restore the text without splitting them into two files.
  linkSync(at('one.txt'), at('two.txt'))
  for (const name of ['closed/in', 'closed']) chmodSync(at(name), 0o555)
  const reply = await programs.turn('chmod -R u+w closed; rm -rf closed; echo new > one.txt')
  expect([existsSync(at('closed')), read('two.txt')]).toEqual([false, 'new\n'])
  expect((await reply.undo()).refused).toEqual([])
  expect(['closed', 'closed/in', 'closed/in/a.txt'].map((name) => lstatSync(at(name)).mode & 0o777)).toEqual([0o555, 0o555, 0o644])
  expect([read('one.txt'), read('two.txt'), statSync(at('one.txt')).ino === statSync(at('two.txt')).ino]).toEqual(['old', 'old', true])
  // Entries of a folder can't be removed without write permission on it, which would get in the
  // way of cleaning up.
  for (const name of ['closed', 'closed/in']) chmodSync(at(name), 0o755)
})

test('all files come back if the person renames the folder in which an agent works', async () => {
  const photos = Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`photos/${index}.txt`, `photo ${index}`]))
  put(photos)
  const rename = () => move('photos', '2024')
  // The agent works under the old name first and under the new one after that. `1.txt` is changed
  // on both sides of the renaming, from photo to picture to image, and one file is removed on each
  // side.
  const reply = await programs.turn(
    'cd photos && sed -i s/photo/picture/ 1*.txt; rm 20.txt; echo 1 > new.txt',
    rename,
    'cd 2024 && sed -i s/photo/picture/ 2*.txt; rm 30.txt; sed -i s/picture/image/ 1.txt',
  )
  expect(await reply.offer()).toMatchObject({ stay: [] })
  await reply.undo()
  // The keys are mapped back to `photos/` for the comparison only. The folder keeps the person's
  // name, and a leftover `new.txt` would fail here.
  expect(Object.fromEntries(readdirSync(at('2024')).map((name) => [`photos/${name}`, read(`2024/${name}`)]))).toEqual(photos)
  expect(names()).toContain('2024')
})

test('a database goes back with its log or not at all', async () => {
  put({ 'x.db': 'rows', 'x.db-wal': 'log', 'y.db': 'rows', 'y.db-wal': 'log' })
  const reply = await programs.turn('for each in x y; do echo new > $each.db; echo new > $each.db-wal; done')
  put({ 'x.db': 'rows of the person' })
  // Nobody touched `x.db-wal` after the reply, yet it stays too: an old log next to newer rows
  // would not fit them. The pair of `y` is unchanged since and goes back whole.
  expect((await reply.offer())?.stay.map(({ name }) => name)).toEqual(['x.db', 'x.db-wal'])
  await reply.undo()
  expect(['x.db', 'x.db-wal', 'y.db', 'y.db-wal'].map(read)).toEqual(['rows of the person', 'new\n', 'rows', 'log'])
})

test('a mark that an agent makes doesn’t keep the person’s folder out of the trash', async () => {
  put({ 'letters/a.txt': 'a' })
  // A file of this name marks a folder as a cache that can be made again. The agent adds it just
  // before the removal, and `letters` must still reach the trash.
  await programs.turn('echo "Signature: 8a477f597d28d172789f06886806bc55" > letters/CACHEDIR.TAG', 'rm -r letters')
  expect(programs.trashed()).toEqual(['letters'])
})

test('nothing goes back to where agents may never write by now', async () => {
  put({ 'notes/hooks/pre-commit': 'a note', 'rules.txt': 'rules' })
  const reply = await programs.turn('echo 1 > notes/hooks/pre-commit; mv rules.txt other.txt')
  renameSync(at('notes'), at('.git'))
  const moved = { from: at('notes'), to: at('.git'), kind: 'moved', by: 'person' } as const
  // The folder is already renamed, so the action is empty and the call only reports the move. Undo
  // can then follow `notes` to `.git`, where it must leave the hook as the agent wrote it, while
  // `rules.txt` goes back.
  await moving(moved, async () => {})
  git('init', '-q')
  await reply.undo()
  expect([read('.git/hooks/pre-commit'), read('rules.txt')]).toEqual(['1\n', 'rules'])
})

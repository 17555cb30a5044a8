/*
 * Spoils an old workspace in one particular way, launches the app on it, and checks that nothing
 * of the person's was silently lost. An entry of the table does its damage at once and may replace
 * the launch; the test then takes a snapshot of the files, locks some, launches, and takes a
 * second snapshot. A text passes if the upgraded app shows it, or if an unchanged file with it is
 * still where the person can find it or is named as left behind.
 */
import { chmodSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cutSettings, damageStore, takeNames } from '../../../tests/old-workspaces/damage.ts'
import { launchHere, oldComputer } from '../../../tests/old-workspaces/old-computer.ts'
import { oldPerson } from '../../../tests/old-workspaces/person.ts'
import { shownThings, thingsOf, type Form, type Kept } from '../../../tests/old-workspaces/things.ts'
import { readLeftBehind } from '../../upgrades/left-behind.ts'
import { bytesLacking } from '../workspaces/folder-checks/free-space.ts'
import { answerAboutRoom, upgradeProgress } from './upgrade-progress.ts'

// With `spy`, the module keeps its real behaviour, and just the case without room overrides a
// result.
vi.mock('../workspaces/folder-checks/free-space.ts', { spy: true })

type Computer = ReturnType<typeof oldComputer>
type Spoilt = {
  /** What the spoiling itself wrote, which must also be kept. */
  written?: string[]
  /** Files and folders to which the person's account loses access. */
  locked?: string[]
  /** Launches the app in some other way. */
  launch?: () => Promise<Kept>
}

/**
 * Launches in the test's own process, which is why mocks and the upgrade's progress can be reached
 * from here. The stubbed variables stay until the test's cleanup.
 */
const launchIn = ({ deviceId, env }: Computer) => {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  return launchHere(deviceId)
}

/** Where each form keeps chats, their work and memories. */
const PLACES: Record<Form, { chats: string; memories: string; work: (chat: string) => string }> = {
  'version-1': { chats: 'projects', memories: 'Memory', work: (chat) => `projects/${chat}/work` },
  beta: { chats: 'chats', memories: 'memory', work: (chat) => `chats/${chat}` },
  picked: { chats: '.tesselwick/chats', memories: '.tesselwick/memory', work: () => 'Chats/1 Compare prices 1' },
}

const SPOILT: Record<string, (computer: Computer, form: Form) => Spoilt> = {
  'a damaged database': ({ person, place }) => ({ written: [damageStore(person.chats[2], place)] }),
  'cut settings'({ person, place }) {
    cutSettings(person.chats[2], place)
    return {}
  },
  'names that are taken': ({ person, place }) => ({ written: takeNames(person, place) }),
  'a folder that can’t be read': ({ person, place }, form) => ({
    locked: [path.join(place.rootDir, PLACES[form].chats, person.chats[1].id)],
  }),
  'files that can’t be read': ({ person, place }, form) => {
    const at = (name: string) => path.join(place.rootDir, name)
    const files = [`${PLACES[form].work(person.chats[1].id)}/locked.txt`, `${PLACES[form].memories}/locked.md`].map(at)
    for (const file of files) put(file, `In ${path.basename(file)}`)
    return { locked: files, written: files.map((file) => `In ${path.basename(file)}`) }
  },
  'odd names': ({ person, place }, form) => {
    const folder = path.join(place.rootDir, PLACES[form].work(person.chats[1].id))
    // The first name isn't valid UTF-8, the second has 249 bytes (49 times 5, plus 4), and the
    // third contains a line break.
    const names = [Buffer.from('Gr\xfc\xdfe.txt', 'latin1'), Buffer.from(`${'long '.repeat(49)}.txt`), Buffer.from('two\nlines.txt')]
    return {
      written: names.map((name, index) => {
        // The path is joined as bytes, because a string would be encoded as UTF-8 and change the
        // first name.
        put(Buffer.concat([Buffer.from(`${folder}/`), name]), `Odd ${index}`)
        return `Odd ${index}`
      }),
    }
  },
  'another encoding'({ person, place }, form) {
    const [{ id, createdAt }] = person.drafts.slice(2)
    const draft = { 'version-1': 'Drafts/mine', beta: `drafts/${id}/draft.md`, picked: `Drafts/${id}/DRAFT.md` }[form]
    const texts = {
      [`${PLACES[form].memories}/latin.md`]: `---\nsession: ${person.chats[0].session}\n---\nÜbe täglich`,
      [draft]: form === 'picked' ? `---\nid: latin\ncreated: ${createdAt.toISOString()}\n---\nGrüße` : 'Grüße',
    }
    // In Latin-1, “Ü” is a single byte that isn't valid UTF-8 here, so a reader that assumes UTF-8
    // would garble the text.
    for (const [name, text] of Object.entries(texts)) put(path.join(place.rootDir, name), Buffer.from(text, 'latin1'))
    return { written: Object.values(texts) }
  },
  'no room': (computer) => ({
    async launch() {
      const lacking = vi.mocked(bytesLacking).mockReturnValue(5_000_000)
      // Not awaited yet: the launch waits for the answer that is given below, so awaiting it here
      // would never end.
      const launched = launchIn(computer)
      await expect.poll(() => upgradeProgress()?.lacking).toBeDefined()
      answerAboutRoom('without')
      return launched.finally(() => lacking.mockReset())
    },
  }),
  'a launch that was killed half way': (computer) => ({
    async launch() {
      await computer.launch({ killAfter: 150 })
      return launchIn(computer)
    },
  }),
  'two computers that open it at once': (computer) => ({
    async launch() {
      const { env, place } = computer
      const first = computer.launch()
      // The second launch gets its own user data folder, while both share the workspace. The first
      // must be started before this change, and the old value must be back before the last launch,
      // which reads it from `env`.
      env.USER_DATA_DIR = path.join(path.dirname(place.userDataDir), 'other-data')
      mkdirSync(env.USER_DATA_DIR)
      await Promise.all([first, computer.launch()])
      env.USER_DATA_DIR = place.userDataDir
      return launchIn(computer)
    },
  }),
  'a disk that was gone for a while': (computer) => ({
    async launch() {
      const { rootDir } = computer.place
      const away = `${rootDir} away`
      await computer.launch({ onOpened: () => void setTimeout(() => renameSync(rootDir, away), 100) })
      // Without the disk, nothing of the person's may have been written in its place.
      if (existsSync(away)) {
        // A folder that was made anew at the old path would block the rename. If it held something
        // of the person's, that is lost here and the final check reports it.
        rmSync(rootDir, { force: true, recursive: true })
        renameSync(away, rootDir)
      }
      return launchIn(computer)
    },
  }),
}

/**
 * Creates parent folders for string paths only. With a path in bytes, the folder must exist
 * already.
 */
const put = (file: string | Buffer, text: string | Buffer) => {
  if (typeof file === 'string') mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, text)
}

const FORMS: Form[] = ['version-1', 'beta', 'picked']
/** Each case runs with one of the forms. To run all: `EVERY_FORM=1 vitest run main/app/start/spoilt-upgrades.test.ts`. */
const CASES = Object.keys(SPOILT).flatMap((name, index) => {
  // Only one process at a time uses the app's own data.
  if (name.startsWith('two computers')) return [[name, 'picked'] as const]
  // Without the variable, the forms take turns by the position in the table: index 0 gets
  // `version-1`, 1 `beta`, 2 `picked`, and 3 `version-1` again. Inserting a case therefore shifts
  // the forms of those after it.
  return (process.env.EVERY_FORM ? FORMS : [FORMS[index % FORMS.length]]).map((form) => [name, form] as const)
})

test.each(CASES)('with %s in a workspace of %s, everything is either brought over, or stays as it was and is named', async (name, form) => {
  const computer = oldComputer(form, oldPerson(1, 5))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    // Called for its side effect: it makes locked files and folders accessible again, so that they
    // can be removed.
    everyFile(computer.base)
    computer.remove()
  })
  const { launch = () => launchIn(computer), locked = [], written = [] } = SPOILT[name](computer, form)
  const before = everyFile(computer.base)
  // Must follow the snapshot, since `everyFile` would give the access back.
  for (const place of locked) chmodSync(place, 0)
  const kept = await launch()
  // Names are repaired only now, so that the app met the odd ones as they were.
  const after = everyFile(computer.base, { isRenamed: true })
  const { left } = readLeftBehind(kept.machineDir)
  // Naming the whole workspace would tell nothing.
  expect(left.filter((each) => each.where === kept.rootDir && !each.name)).toEqual([])

  // Both sides are compared as JSON, so that line breaks and quotes in a text are escaped in the
  // same way.
  const shown = inJson(await shownThings(kept))
  const isIn = (text: string, { bytes }: { bytes: string }) =>
    // Some texts are written in Latin-1.
    [text, asBytes(text), asBytes(inJson(text))].some((form) => bytes.includes(form))
  const { chats, ...others } = thingsOf(computer.person, form)
  // Blank titles are dropped by `textsIn`, so a chat's title isn't required to survive.
  const words = Object.values(chats).flatMap((chat) => textsIn({ ...chat, title: '' }))
  const all = [
    ...words,
    ...textsIn([others.drafts, others.memories, others.skills, others.projects]),
    ...Object.keys(others.files),
    ...written,
  ]
  // Compares whole files: one that contains the text but was otherwise edited or cut doesn't count
  // as kept. Where the file lies may change, as long as the person can see it or a left-behind
  // entry covers it.
  const isKept = (text: string) => {
    const original = new Set(before.filter((file) => isIn(text, file)).map(({ bytes }) => bytes))
    // The spoiling has destroyed it.
    if (!original.size) return true
    return after.some(({ at, bytes }) => original.has(bytes) && (isVisible(at, kept) || left.some(({ where }) => isAtOrIn(where, at))))
  }
  // Compares lists rather than a boolean, so that a failure prints the lost texts.
  expect(all.filter((text) => !shown.includes(inJson(text)) && !isKept(text))).toEqual([])
})

/** Whether the person finds a file in their own folders or in that of a chat's work. */
const isVisible = (at: string, { rootDir, workFoldersDir }: Kept) =>
  isAtOrIn(workFoldersDir, at) || (isAtOrIn(rootDir, at) && !isAtOrIn(path.join(rootDir, '.tesselwick'), at))

/**
 * Removes the outer quotes or brackets, so that the result can be searched for inside a longer
 * JSON text.
 */
const inJson = (value: unknown) => JSON.stringify(value).slice(1, -1)
/**
 * Gives a text the look of a UTF-8 file that was read as Latin-1: “ü” becomes two characters, one
 * per byte.
 */
const asBytes = (text: string) => Buffer.from(text).toString('latin1')

/** All texts in a value that are long enough to be found again. */
function textsIn(value: unknown): string[] {
  // Texts of up to 10 characters are skipped, as they could turn up by chance. Short ones such as
  // “Odd 0” are still checked, because `written` doesn't pass through here.
  if (typeof value === 'string') return value.length > 10 ? [value] : []
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}

/** Every file with its bytes. Makes each readable, and with `isRenamed` also its name. */
function everyFile(folder: string | Buffer, options: { isRenamed?: boolean } = {}): { at: string; bytes: string }[] {
  return readdirSync(folder, { encoding: 'buffer' }).flatMap((name) => {
    const raw = Buffer.concat([Buffer.from(folder), Buffer.from('/'), name])
    const at = raw.toString()
    const stats = lstatSync(raw)
    // Links aren't followed, so the walk can't leave the folder or run in circles.
    if (stats.isSymbolicLink()) return []
    // Must come before the folder is listed or the file is read. It tests the owner's read
    // permission, which locking with mode 0 removes.
    if (!(stats.mode & 0o400)) chmodSync(raw, 0o700)
    // Decoding a name that isn't UTF-8 puts in replacement characters, so encoding it again gives
    // other bytes. Such an entry is renamed to its decoded form, and the walk goes on from there.
    if (options.isRenamed && !raw.equals(Buffer.from(at))) renameSync(raw, at)
    const place = options.isRenamed ? at : raw
    if (stats.isDirectory()) return everyFile(place, options)
    return stats.isFile() ? [{ at, bytes: readFileSync(place, 'latin1') }] : []
  })
}

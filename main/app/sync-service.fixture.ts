import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

type Bytes = Buffer | undefined

/** A file that was damaged on its way or on a bad disk. */
type Damage = { file: string; before: Buffer; after: Buffer }

type Given = {
  folders: readonly string[]
  /** Which files may be damaged. */
  isDamageable: (name: string) => boolean
  /** Returns a number below the given one. */
  random: (below: number) => number
}

/**
 * Keeps folders the same, as careless as sync services come: files arrive late and in any order, sometimes an old version first or a second
 * time as a copy. If a file was changed in two folders, one version becomes a conflict copy.
 */
export function createSyncService({ folders, isDamageable, random }: Given) {
  /** All versions of each file, the newest last. A deleted file has none there. */
  const versions = new Map<string, Bytes[]>()
  /** What each folder had when the service last looked. */
  const known = new Map(folders.map((folder) => [folder, new Map<string, Bytes>()]))
  const damages: Damage[] = []
  let copies = 0

  /** What the service believes to be in a file. It doesn't notice damage until somebody writes to the file. */
  function read(file: string): Bytes {
    const bytes = existsSync(file) ? readFileSync(file) : undefined
    return damages.find((damage) => damage.file === file && isSame(bytes, damage.after))?.before ?? bytes
  }
  const newest = (name: string) => versions.get(name)?.at(-1)

  /** Brings one file up to date in one folder, or sends its changes to the others. */
  function bring(folder: string, name: string, { isCareless }: { isCareless: boolean }) {
    const seen = known.get(folder)!
    const file = path.join(folder, name)
    const [before, here, there] = [seen.get(name), read(file), newest(name)]
    const hasChanged = !isSame(here, before)
    if (isSame(here, there)) seen.set(name, here)
    else if (hasChanged && (isSame(there, before) || !there)) {
      versions.set(name, [...(versions.get(name) ?? []), here])
      seen.set(name, here)
    } else {
      if (hasChanged && here) write(nameOfCopy(file), here)
      const old = isCareless && !random(6) ? versions.get(name)?.[random(versions.get(name)!.length)] : undefined
      const brought = old ?? there
      write(file, brought)
      if (brought && isCareless && !random(10)) write(nameOfCopy(file), brought)
      seen.set(name, brought)
      if (brought && isCareless && isDamageable(name) && !random(40)) damage(file)
    }
  }

  function damage(file: string) {
    const before = readFileSync(file)
    const from = random(before.length - 1)
    const after = Buffer.from(before).fill(0xff, from, Math.min(before.length - 1, from + 1 + random(200)))
    damages.push({ file, before, after })
    writeFileSync(file, after)
  }

  const nameOfCopy = (file: string) => {
    const { dir, ext, name } = path.parse(file)
    return path.join(dir, `${name} (conflicted copy ${++copies})${ext}`)
  }

  /** All files that need bringing, in a fixed order. */
  const waiting = () =>
    folders.flatMap((folder) => {
      const names = new Set([...filesIn(folder), ...versions.keys()])
      return Array.from(names)
        .filter((name) => !isSame(read(path.join(folder, name)), newest(name)))
        .map((name) => ({ folder, name }))
    })

  return {
    damages,
    /** Brings some of the files that wait. */
    bringSome() {
      for (const { folder, name } of shuffled(waiting(), random)) if (random(2)) bring(folder, name, { isCareless: true })
    },
    /** Brings everything, and returns whether there was anything. */
    bringAll(): boolean {
      const all = shuffled(waiting(), random)
      for (const { folder, name } of all) bring(folder, name, { isCareless: false })
      return all.length > 0
    },
    /** Damages one of a folder's files. */
    damageOne(folder: string) {
      const names = Array.from(known.get(folder)!.keys()).filter((name) => isDamageable(name) && existsSync(path.join(folder, name)))
      if (names.length) damage(path.join(folder, names[random(names.length)]))
    },
  }
}

const isSame = (one: Bytes, other: Bytes) => (one && other ? one.equals(other) : one === other)

function shuffled<Each>(all: readonly Each[], random: Given['random']): Each[] {
  return all
    .map((each) => ({ each, place: random(1_000_000) }))
    .toSorted((one, other) => one.place - other.place)
    .map(({ each }) => each)
}

/** Replaces a file in one step. A folder that becomes empty goes with its last file. */
const write = (file: string, bytes: Bytes) =>
  untilWhole(() => {
    const folder = path.dirname(file)
    if (bytes) {
      mkdirSync(folder, { recursive: true })
      writeFileSync(`${file}.~part`, bytes)
      renameSync(`${file}.~part`, file)
      return
    }
    rmSync(file, { force: true })
    if (existsSync(folder) && !readdirSync(folder).length) rmdirSync(folder)
  })

const filesIn = (folder: string) =>
  untilWhole(() => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && !entry.name.includes('.~'))
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .toSorted()

/** Does it again if the app has removed an empty folder meanwhile, as it does in the background after a draft was sent. */
function untilWhole<Result>(work: () => Result): Result {
  try {
    return work()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return untilWhole(work)
  }
}

import { existsSync, lstatSync, type Stats } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { currentHash, MAX_COPIED_BYTES, rememberedHash } from '../keep-version.ts'
import { isAsLeft, type Left, type OwnVersion, type StepBack, type TurnPlaces } from '../noted-versions.ts'
import { FILLED_BY_PROGRAMS } from '../../base/files/filled-by-programs.ts'
import { foldersAround, isUnit, statsAt } from '../places/on-disk.ts'
import { repositoriesIn } from '../places/repositories.ts'
import { unitHash, unitOf } from '../places/units.ts'
import { keepTextsLeft, withText } from './texts-left.ts'
import { foundNext, type TurnChanges } from '../turn-changes.ts'
import { stepsBack } from './steps-back.ts'

/** What it takes to undo what a turn has changed, and what its files held before. */
export async function whatChanged(turn: TurnChanges): Promise<{ files: OwnVersion[]; places: TurnPlaces }> {
  const { changes, isOwn, isShown, journal } = turn
  const { others, repositories } = repositoriesIn(await stepsBack(changes))
  const shown = others.filter(isShown)
  await keepTextsLeft(turn, shown, { isLast: true })
  const lost = shown.flatMap(({ at, to = '', was }) => (at === undefined && was?.lost ? [{ at: to, why: was.lost }] : []))
  for (const { at = '', missed } of changes.filter((change) => 'missed' in change)) if (!isOwn(at)) lost.push({ at, why: missed })
  const whole = new Set(
    shown.flatMap(({ at, isFolder, to }) => (to === undefined && isFolder && at !== undefined && isWhole(at) ? [at] : [])),
  )
  const steps: StepBack[] = []
  const marks = createMarks()
  for (const step of shown) {
    const { at, before, isRemoved, left, to } = step
    // What lies in a new folder that goes as a whole goes with it.
    if (at === undefined ? step.was?.lost : to === undefined && foldersAround(path.dirname(at)).some((each) => whole.has(each))) continue
    const now = at === undefined || isRemoved || !statsAt(at) ? undefined : lstatSync(at, { throwIfNoEntry: false })
    const hash = at !== undefined && whole.has(at) && !FILLED_BY_PROGRAMS.has(path.basename(at)) ? await unitHash(at, true) : undefined
    steps.push({
      ...step,
      // What the chat takes out of its own folder is new for the person.
      ...(to !== undefined && isOwn(to) && at !== undefined && { to: undefined, was: undefined }),
      ...(now?.isFile() && { left: await marks.of(at, now, withText(journal, left ?? { id: step.id, ...leftAs(now) })) }),
      ...(hash !== undefined && { left: { hash } }),
      ...(isRemoved && left && { left: withText(journal, left) }),
      ...(before && { before: before.map((each) => ({ ...each, left: withText(journal, each.left) })) }),
    })
  }
  const units = []
  for (const [real, inside] of repositories) {
    const unit = await unitOf(real, inside, changes)
    if (inside.length) units.push(unit)
  }
  const places = { steps, units, lost }
  return {
    files: (await fewAtOnce(steps, FILES_AT_ONCE, versionsOf)).flat(),
    places: Object.fromEntries(Object.entries(places).filter(([, each]) => each.length > 0)),
  }
}

const FILES_AT_ONCE = 8
const isWhole = (folder: string) => FILLED_BY_PROGRAMS.has(path.basename(folder)) || isUnit(folder)
const leftAs = ({ ctimeMs: changed, mtimeMs: written, size }: Stats) => ({ size, written, changed })

/** How many of the files that a turn has left are read, to know them also if somebody saves them unchanged. */
const MOST_READ = 1000
const MOST_READ_BYTES = 200 * 1024 * 1024
function createMarks() {
  let read = 0
  let readBytes = 0
  return {
    async of(at: string | undefined, now: Stats, left: Left): Promise<Left> {
      if (at === undefined || !now.isFile()) return left
      if (!isAsLeft(left, leftAs(now))) return left.copy === undefined ? { ...left, copy: await foundNext(left) } : left
      const isRead = now.size <= MAX_COPIED_BYTES && ++read <= MOST_READ && (readBytes += now.size) <= MOST_READ_BYTES
      return { ...left, ...leftAs(now), hash: isRead ? await rememberedHash(at) : undefined }
    },
  }
}

/** What a turn has found in a file. There are several versions if somebody else wrote there between its steps. */
async function versionsOf({ at, before = [], isRemoved, to, was }: StepBack): Promise<OwnVersion[]> {
  if (at === undefined || to === undefined) return []
  // What is in the trash keeps its versions under its old path.
  const place = isRemoved ? to : at
  const found = [...before.toReversed().map((each) => each.was), ...(was ? [was] : [])]
  const versions = await fewAtOnce(found, 1, async (each) => {
    const { copy, size = 0, written } = each
    if (copy === undefined || !existsSync(copy)) return []
    // Large files are known by their time, and so are their copies.
    if (size > MAX_COPIED_BYTES && written !== undefined) giveTime(copy, written)
    const hash = await currentHash(copy)
    return hash === undefined ? [] : [{ hash, size, copy, hostPath: place, path: path.basename(place), real: place, was: each }]
  })
  return versions.flat()
}

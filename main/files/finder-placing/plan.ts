import { PLACING_PREFIX, UNDONE_PREFIX } from '../../base/files/passing-names.ts'
import { isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { nameKey, splitName } from './names.ts'
import type { PlaceEntry, PlaceRequest, PlaceSource, ThingKind } from './place-request.ts'

export type Clash = {
  kind: ThingKind
  name: string
  path: string
  replaceable: boolean
  with: { by: 'entry' | 'source'; identity: FileIdentity | null; kind: ThingKind }
}

export type PlaceStep =
  | { step: 'skip'; source: string; why: 'already-there' | 'answered' | 'changed' }
  /** A source that can't even be looked at. */
  | { step: 'refuse'; source: string; error: unknown }
  | {
      step: 'copy' | 'move'
      source: string
      /** The path to give it, followed by others to fall back on if that one is taken by then. */
      targets: string[]
      /** The thing that has the name now, and goes to the trash first. */
      replaces?: FileIdentity
      /** The temporary path of a copy while it is made. */
      staging: string
    }

/** How many names a copy or a numbered thing can fall back on if several are made at the same time. */
const SPARE_NAMES = 20

type Holder = { by: 'entry' | 'source'; entry: Pick<PlaceEntry, 'identity' | 'kind' | 'name'> }

/** The names taken in the destination, including those that earlier sources will take. */
function takenNames({ entries, names }: PlaceRequest) {
  const taken = new Map<string, Holder>(entries.map((entry) => [nameKey(entry.name, names), { by: 'entry', entry }]))
  return {
    holderOf: (name: string) => taken.get(nameKey(name, names)),
    take: (name: string, { identity, kind }: PlaceSource) =>
      void taken.set(nameKey(name, names), { by: 'source', entry: { identity, kind, name } }),
  }
}

/** What the person has to decide before anything is touched, in the order of the sources. */
export function clashesOf(request: PlaceRequest): Clash[] {
  const taken = takenNames(request)
  return sourcesToPlace(request).flatMap((source) => {
    if (isAlreadyThere(source, request)) return []
    const holder = taken.holderOf(source.name)
    taken.take(source.name, source)
    if (!holder) return []
    const { identity, kind } = holder.entry
    const clash = { kind: source.kind, name: source.name, path: source.path, with: { by: holder.by, identity, kind } }
    return [{ ...clash, replaceable: isReplaceable(holder, request) }]
  })
}

/** Why none of it can be done, whatever the person answers; undefined if it may work. */
export function refusalOf(request: PlaceRequest): string | undefined {
  const { folder, op } = request
  const sources = sourcesToPlace(request)
  if (!sources.length && !request.refused.length) return 'There’s nothing there anymore.'
  const around = sources.find((source) => isFolder(source) && folder.chain.some((one) => isSameFileIdentity(one, source.identity)))
  return around && `“${around.name}” can’t be ${op === 'copy' ? 'copied' : 'moved'} into itself.`
}

/** Turns a request into steps, or gives a sentence that says why none of it can be done. */
export function planPlacing(request: PlaceRequest): { refusal: string } | { steps: PlaceStep[] } {
  const refusal = refusalOf(request)
  if (refusal !== undefined) return { refusal }
  const { answers, folder, op, replacing, token } = request
  const sources = sourcesToPlace(request)
  const taken = takenNames(request)
  const steps: PlaceStep[] = request.refused.map((refused) => ({ step: 'refuse', ...refused }))
  for (const [index, source] of sources.entries()) {
    const isHere = isAlreadyThere(source, request)
    if (isHere && op === 'move') {
      steps.push({ step: 'skip', source: source.path, why: 'already-there' })
      continue
    }
    const holder = isHere ? undefined : taken.holderOf(source.name)
    const answer = holder && answers[source.path]
    if (answer === 'skip') {
      steps.push({ step: 'skip', source: source.path, why: 'answered' })
      continue
    }
    // This file appeared after the person was asked.
    if (holder && !answer) return { refusal: `Something named “${source.name}” is already there.` }
    let replaces: FileIdentity | undefined
    if (holder && answer === 'replace') {
      if (!holder.entry.identity || !isReplaceable(holder, request)) return { refusal: `“${holder.entry.name}” can’t be replaced.` }
      const agreed = replacing?.[source.path]
      if (agreed && !isSameFileIdentity(agreed, holder.entry.identity)) {
        steps.push({ step: 'skip', source: source.path, why: 'changed' })
        continue
      }
      replaces = holder.entry.identity
    }
    const isNumbered = answer === 'keep-both' || (isHere && request.numbersInPlace)
    const names = isHere || isNumbered ? freeNames(source, isNumbered ? 'number' : 'copy', request, taken) : [source.name]
    taken.take(names[0], source)
    steps.push({
      step: op === 'move' && source.onDestinationDisk ? 'move' : 'copy',
      source: source.path,
      targets: names.map((name) => request.join(folder.path, name)),
      ...(replaces && { replaces }),
      staging: request.join(folder.path, `${PLACING_PREFIX}${token}-${index}`),
    })
  }
  return { steps }
}

/** Leaves out sources that are in another source's folder: they go with it. */
function sourcesToPlace({ sources }: PlaceRequest): PlaceSource[] {
  const folders = sources.filter(isFolder)
  return sources.filter(({ above }) => !folders.some(({ identity }) => above.some((one) => isSameFileIdentity(one, identity))))
}

const isFolder = ({ kind }: PlaceSource) => kind === 'folder' || kind === 'package'
const isAlreadyThere = ({ above }: PlaceSource, { folder }: PlaceRequest) => isSameFileIdentity(above[0] ?? null, folder.chain[0])

const isReplaceable = ({ by, entry }: Holder, request: PlaceRequest) => by === 'entry' && !isGuarded(entry, request)

/** Whether a thing may not be replaced, because it holds something that is being placed or that the app is still working on. */
function isGuarded({ identity, name }: Pick<PlaceEntry, 'identity' | 'name'>, { sources }: PlaceRequest): boolean {
  if (name.startsWith(PLACING_PREFIX) || name.startsWith(UNDONE_PREFIX)) return true
  return sources.some((source) => [source.identity, ...source.above].some((one) => isSameFileIdentity(one, identity)))
}

function freeNames(source: PlaceSource, by: 'number' | 'copy', request: PlaceRequest, taken: ReturnType<typeof takenNames>): string[] {
  const { extension, stem } = splitName(source.name, source.kind === 'folder')
  const nameOf = by === 'copy' ? request.copyName : request.numberedName
  const free: string[] = []
  for (let number = by === 'copy' ? 1 : 2; free.length < SPARE_NAMES; number++) {
    const name = fittingName(stem, (short) => nameOf(short, number) + extension)
    if (!taken.holderOf(name)) free.push(name)
  }
  return free
}

import { noteInstallFailed, noteUpdate } from '../../notices/record.ts'
import { APP_VERSION, IS_DEVELOPMENT } from '../launch/build.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

/** What became of the app's version since the launch before. `asked`: the person had asked for the update. */
export type LaunchOutcome = { kind: 'updated'; asked: boolean; from: string } | { kind: 'install-failed'; to: string } | { kind: 'none' }

type Versions = { current: string; previous?: string; requested?: string }

/** Any newer version counts as the update, also one that was not the one asked for. */
export function launchOutcome({ current, previous, requested }: Versions): LaunchOutcome {
  if (previous !== undefined && isNewer(current, previous)) return { kind: 'updated', asked: requested !== undefined, from: previous }
  if (requested !== undefined && isNewer(requested, current)) return { kind: 'install-failed', to: requested }
  return { kind: 'none' }
}

type Launch = {
  /** The app had restarted by itself, with the person looking on. */
  restartedInView?: boolean
  version?: string
  isReleased?: boolean
  state?: Pick<MachineState, 'all' | 'change'>
}

/** Has the bell tell of an update that landed or came back, and remembers this launch's version. Once for a launch. */
export function checkRecentVersionBump(launch: Launch = {}): void {
  const {
    isReleased = !IS_DEVELOPMENT || process.env.FORCE_DEV_AUTO_UPDATE === 'true',
    restartedInView: restarted = false,
    state = getMachineState(),
    version: current = APP_VERSION,
  } = launch
  if (!isReleased) return
  const { installRequested, lastLaunchedVersion: previous } = state.all()
  const outcome = launchOutcome({ current, previous, requested: installRequested?.to })
  if (outcome.kind === 'updated') noteUpdate({ asked: outcome.asked, from: outcome.from, restarted, to: current })
  if (outcome.kind === 'install-failed') noteInstallFailed({ from: current, to: outcome.to })
  state.change({ installRequested: undefined, lastLaunchedVersion: current })
}

/** Whether one version comes after another; never for what is no version. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map(partsOf)
  if (!one || !other) return false
  const place = one.numbers.findIndex((number, index) => number !== other.numbers[index])
  if (place >= 0) return one.numbers[place] > other.numbers[place]
  // A version follows its own previews.
  if (!one.preview || !other.preview) return !one.preview && other.preview !== undefined
  return comparePreviews(one.preview, other.preview) > 0
}

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*))?(?:\+[\dA-Za-z.-]+)?$/

function partsOf(version: string) {
  const read = VERSION.exec(version)
  return read ? { numbers: read.slice(1, 4).map(Number), preview: read[4]?.split('.') } : undefined
}

/** Numbers come before words, and by their size. */
function comparePreviews(one: readonly string[], other: readonly string[]): number {
  const place = one.findIndex((part, index) => part !== other[index])
  if (place < 0) return one.length - other.length
  const [a, b] = [one[place], other[place]]
  if (b === undefined) return 1
  const [isNumber, isOtherNumber] = [a, b].map((part) => /^\d+$/.test(part))
  if (isNumber && isOtherNumber) return Number(a) - Number(b)
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  return a < b ? -1 : 1
}

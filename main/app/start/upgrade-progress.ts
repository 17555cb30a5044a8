import type { LackingRoom, UpgradeProgress } from '../../../src/shared/upgrade-progress.ts'
import { publisher } from '../../base/publisher.ts'

/** Upgrades that end this soon aren't shown. */
const SHORT_MS = 1000
/** From then on, the remaining time can be estimated. */
const FORESEEN_AFTER_MS = 200

let progress: UpgradeProgress | undefined
let toldAt = 0
const isLong = Promise.withResolvers<void>()

/** The progress of the upgrade that windows show, if any. */
export const upgradeProgress = (): UpgradeProgress | undefined => progress

/** Settles once it is clear that the workspace's upgrade takes long. Windows then open before it ends and show its progress. */
export const upgradeTakesLong: Promise<void> = isLong.promise

/** Call this when the workspace has opened, so that newly loaded windows show it. */
export const endUpgradeProgress = (): void => {
  if (!progress) return
  progress = undefined
  publisher.publish('workspace.upgrade-progress', null)
}

type RoomAnswer = 'again' | 'without'
let onAnswer: ((answer: RoomAnswer) => void) | undefined

/** Shows that an upgrade lacks room before it has begun, and waits for the person's answer. */
export async function askAboutRoom(lacking: LackingRoom): Promise<RoomAnswer> {
  const answered = Promise.withResolvers<RoomAnswer>()
  onAnswer = answered.resolve
  show({ done: 0, all: 0, lacking })
  const answer = await answered.promise
  show({ done: 0, all: 0 })
  return answer
}
export const answerAboutRoom = (answer: RoomAnswer): void => onAnswer?.(answer)

function show(now: UpgradeProgress) {
  progress = now
  isLong.resolve()
  publisher.publish('workspace.upgrade-progress', null)
}

/** Shows the progress of an upgrade. If the workspace was upgraded before, there is nothing to show. */
export function showUpgradeProgress(hasWork: boolean) {
  if (!hasWork) return { tell: undefined, stop() {} }
  const timer = setTimeout(() => progress ?? show({ done: 0, all: 0 }), SHORT_MS)
  let began: number | undefined
  return {
    tell(done: number, all: number) {
      const now = performance.now()
      began ??= now
      const foreseen = ((now - began) / done) * all
      const isShown = progress !== undefined || (now - began > FORESEEN_AFTER_MS && foreseen > SHORT_MS)
      if (!isShown || now - toldAt < 100) return
      toldAt = now
      show({ done, all })
    },
    stop: () => clearTimeout(timer),
  }
}

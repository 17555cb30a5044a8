import { joint } from '@tesselwick/shared/joint.ts'
import type { MoveNotMade } from './notice.ts'
import type { OwnNoticesFacts } from './own-notices.ts'

export type NoticesServices = Pick<
  OwnNoticesFacts,
  'allowsProgramsWithoutSandbox' | 'isBrowserSandboxOff' | 'downloadUrl' | 'trashName'
> & {
  /** The release channel that the person chose. */
  channel: () => string | undefined
  isWindowFocused: () => boolean
  /** The open workspace's folder, where a launch found it without its records and began it anew. */
  startedOver: () => { at: number; path: string } | undefined
  /** The move of its folder that this launch was to make and could not. */
  moveNotMade: () => MoveNotMade | undefined
}

/** As the app around them is at the moment. */
export const appAroundNotices = joint<() => NoticesServices>('appAroundNotices', () => {
  throw new Error('The notices were not told of the app around them')
})
export const noticesServices = (): NoticesServices => appAroundNotices()()

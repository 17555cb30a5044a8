import type { WindowContextValue } from '../../common/tabs/context.ts'

let following: string | undefined

/** Whether the person is just opening a link of this chat's small window. They read on there, so they haven't gone elsewhere. */
export const isFollowedFrom = (group: string): boolean => group === following

/** The window's ways to open something, for the links in a small window. */
export function openersOfLinks(group: string, window: WindowContextValue): WindowContextValue {
  const follow =
    <Asked extends unknown[]>(open: (...asked: Asked) => void) =>
    (...asked: Asked) => {
      following = group
      try {
        open(...asked)
      } finally {
        following = undefined
      }
    }
  return { ...window, openPage: follow(window.openPage), openPath: follow(window.openPath), openScreen: follow(window.openScreen) }
}

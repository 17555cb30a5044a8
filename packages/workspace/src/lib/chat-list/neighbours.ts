import { joint } from '@tesselwick/shared/joint.ts'

/** What the chat list needs of the workspace's apps. */
type ChatListApps = {
  /** The slugs of the workspace's apps. */
  knownApps: () => Promise<ReadonlySet<string>> | ReadonlySet<string>
  /** Calls back at each change of the apps, from whichever computer it comes. Answers a stop once it listens. */
  subscribeApps: (onChange: () => void) => Promise<() => void>
}

export const chatListApps = joint<ChatListApps>('chatListApps', { knownApps: () => new Set(), subscribeApps: async () => () => {} })

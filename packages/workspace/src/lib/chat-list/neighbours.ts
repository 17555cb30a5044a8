import { joint } from '@tesselwick/shared/joint.ts'

/** What the chat list needs to know about the workspace's apps. */
type ChatListApps = {
  /** The slugs of the workspace's apps. */
  knownApps: () => Promise<ReadonlySet<string>> | ReadonlySet<string>
  /** Calls back whenever the apps change, whichever computer changes them. Resolves with a function that unsubscribes. */
  subscribeApps: (onChange: () => void) => Promise<() => void>
}

export const chatListApps = joint<ChatListApps>('chatListApps', { knownApps: () => new Set(), subscribeApps: async () => () => {} })

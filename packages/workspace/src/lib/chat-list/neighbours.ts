/** What the chat list needs of the workspace's apps. The process that holds them hands it in; until then there are none. */
export type ChatListApps = {
  /** The slugs of the workspace's apps. */
  knownApps: () => Promise<ReadonlySet<string>> | ReadonlySet<string>
  /** Calls back at each change of the apps, from whichever computer it comes. Answers a stop once it listens. */
  subscribeApps: (onChange: () => void) => Promise<() => void>
}

export const chatListApps: ChatListApps = { knownApps: () => new Set(), subscribeApps: async () => () => {} }

export function installChatListApps(given: Partial<ChatListApps>): void {
  Object.assign(chatListApps, given)
}

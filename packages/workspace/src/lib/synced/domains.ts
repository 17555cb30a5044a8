// The synced stores of a workspace. Each name is also that of the store's file in every device's folder.

export const PROJECTS_DOMAIN = 'projects'
export const MEMORY_DOMAIN = 'memories'
export const APPS_DOMAIN = 'apps'
export const BOOKMARKS_DOMAIN = 'bookmarks'
export const CHAT_FOLDER_MOVES_DOMAIN = 'chat_folder_moves'

/** Keeps a domain's name one that every file system takes, and that no copy of another domain's file has. */
export function checkDomain(domain: string): void {
  if (!/^[a-z][a-z0-9_]*$/.test(domain)) throw new Error(`${JSON.stringify(domain)} can't name a synced store`)
}

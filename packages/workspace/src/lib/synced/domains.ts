// The synced stores of a workspace. Every device's folder has one file per store, with the store's name.

export const PROJECTS_DOMAIN = 'projects'
export const MEMORY_DOMAIN = 'memories'
export const APPS_DOMAIN = 'apps'
export const BOOKMARKS_DOMAIN = 'bookmarks'
/** Files and folders of the workspace that were renamed or moved in it. */
export const MOVES_DOMAIN = 'moves'
/** Which lines of the instructions for all chats an agent wrote. */
export const INSTRUCTIONS_DOMAIN = 'instructions'
export const CHAT_FOLDER_MOVES_DOMAIN = 'chat_folder_moves'

/** Fields with texts of which all versions are kept if several computers write them at the same time. */
export const TEXT_FIELDS: Readonly<Record<string, readonly string[]>> = { [APPS_DOMAIN]: ['guide'], [PROJECTS_DOMAIN]: ['about'] }

/** Throws unless the name is valid on every file system and can't be confused with a copy of another store's file. */
export function checkDomain(domain: string): void {
  if (!/^[a-z][a-z0-9_]*$/.test(domain)) throw new Error(`${JSON.stringify(domain)} can't name a synced store`)
}

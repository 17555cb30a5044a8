/** What the app keeps for the person in the folders at the top of a workspace, by their names. */
export const KEY_FOLDER_WORDS = { Memory: 'memories', Projects: 'projects', Skills: 'skills' } as const

export type KeyFolderName = keyof typeof KEY_FOLDER_WORDS
export const KEY_FOLDER_NAMES = Object.keys(KEY_FOLDER_WORDS) as KeyFolderName[]

/** What agents can do with a folder that the person gives them. Used wherever somebody is about to give them one. */
export const FOLDER_GIVES = 'read, change and move what’s inside'

/** What agents can do with a folder that the person gives them, wherever they are about to. */
export const FOLDER_GIVES = 'read, change and move what’s inside'

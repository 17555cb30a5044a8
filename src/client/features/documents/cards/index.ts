export { AgentFilesBlock, CardFileVersionsContext, FilePathsGrid } from './file-cards.tsx'
export { ReplyPicture } from './reply-picture.tsx'

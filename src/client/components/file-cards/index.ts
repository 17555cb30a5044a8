export {
  AgentFilesBlock,
  CardFileVersionsContext,
  FILE_MISSING_LABEL,
  FilePathsGrid,
  FolderRowCard,
  UnreachableFileRowCard,
} from './file-cards.tsx'
export { ReplyPicture } from './reply-picture.tsx'
export { filesIn, isDrawablePath } from './files-fence.ts'
export { useFilePresence } from './use-file-presence.ts'

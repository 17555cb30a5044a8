import { getFileType } from '../../../../common/file-visuals/file-kinds.ts'
import { fileIconColor, resolveFileTypeIcon } from '../../../../common/file-visuals/file-type-icons.ts'

/** The colour of a file's icon, by the kind that its name tells. */
export const fileTint = (fileName: string): string => fileIconColor(resolveFileTypeIcon(fileName))
export const isPictureName = (fileName: string): boolean => getFileType({ filename: fileName }) === 'image'

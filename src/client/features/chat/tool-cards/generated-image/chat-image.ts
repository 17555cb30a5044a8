import { getComputerFileUrl } from '../../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../../common/files/use-host-paths.ts'

/** A picture in a chat. `modifiedAt` is the time when the tool wrote it, if known. */
export type ChatImage = { filePath: string; modifiedAt?: number }

/** The URL of a chat's picture. "" until its path is known. The URL changes when the picture is written again. */
export function useChatImageSrc(id: string | undefined, filePath?: string, modifiedAt?: number): string {
  const hostPath = useChatImagePlace(id, filePath)
  return hostPath ? getComputerFileUrl({ hostPath, version: modifiedAt }) : ''
}
/** The path of a chat's picture on this computer. */
export function useChatImagePlace(id: string | undefined, filePath: string | undefined): string | undefined {
  const places = useTranscriptHostPaths(filePath === undefined ? NONE : [filePath], id)
  return (filePath !== undefined && places[filePath]) || undefined
}
const NONE: readonly string[] = []

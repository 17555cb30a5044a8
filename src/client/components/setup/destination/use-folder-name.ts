/*
 * Names a folder by its path, given the home folder and the computer's volumes.
 */
import { api } from '../../../lib/bridge-api.ts'
import { useComputerVolumes } from '../../folder-trail/use-computer-volumes.ts'
import { folderName } from './destination-words.ts'

export const useFolderName = (path: string): string => folderName(path, { home: api?.homeDir, volumes: useComputerVolumes() })

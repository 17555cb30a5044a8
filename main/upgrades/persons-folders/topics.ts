import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { PRIVATE_FOLDER_NAME, PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { PROJECT_ID_FILE_NAME, PROJECTS_FOLDER_NAME } from '../../projects/projects/project.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { entryExists, moveEntryWhole, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { SETTINGS_FILE_NAME, TOPIC_FILE_NAME, TOPICS_FOLDER_NAME } from '../old-names.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'

/** Converts what earlier versions called topics to projects. If a project already has the name, the topic is left for the person. */
export function moveTopicsToProjects({ rootDir }: Pick<UpgradeFacts, 'rootDir'>): UpgradeReport {
  const report = emptyReport()
  const [topics, projects] = [TOPICS_FOLDER_NAME, PROJECTS_FOLDER_NAME].map((name) => path.join(rootDir, name))
  // Compare with the listing, because a disk that ignores case would also find another folder.
  if (readEntries(rootDir).includes(TOPICS_FOLDER_NAME) && holdsTopics(topics)) moveTopics(topics, projects, report)
  for (const name of readDirs(projects)) {
    const folder = path.join(projects, name)
    const [topic, file] = [TOPIC_FILE_NAME, PROJECT_FILE_NAME].map((each) => path.join(folder, each))
    if (!entryExists(topic)) continue
    if (entryExists(file)) report.left.push({ where: folder, reason: `it has both a ${TOPIC_FILE_NAME} and an ${PROJECT_FILE_NAME}` })
    else {
      moveEntryWhole(topic, file)
      report.done.push(`renamed ${name}/${TOPIC_FILE_NAME} to ${PROJECT_FILE_NAME}`)
    }
  }
  return report
}

/** Files by which the betas recognized a topic. The person may have their own folder with the same name. */
const TOPIC_MARKS = [TOPIC_FILE_NAME, PROJECT_ID_FILE_NAME, path.join(PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME)]
const isTopic = (folder: string) => TOPIC_MARKS.some((mark) => entryExists(path.join(folder, mark)))
const holdsTopics = (folder: string) => readDirs(folder).some((name) => isTopic(path.join(folder, name)))

function moveTopics(topics: string, projects: string, { done, left }: UpgradeReport) {
  if (!entryExists(projects)) {
    moveEntryWhole(topics, projects)
    done.push(`moved ${TOPICS_FOLDER_NAME}/ to ${PROJECTS_FOLDER_NAME}/`)
    return
  }
  const names = readEntries(topics).filter((name) => !isFileManagerRecord(name))
  // Move topics last, because a continued launch recognizes the folder by them.
  const rank = (name: string) => Number(isTopic(path.join(topics, name)))
  for (const name of names.toSorted((a, b) => rank(a) - rank(b))) {
    const from = path.join(topics, name)
    if (entryExists(path.join(projects, name))) left.push({ where: from, reason: `${PROJECTS_FOLDER_NAME}/ already has a ${name}` })
    else {
      moveEntryWhole(from, path.join(projects, name))
      done.push(`moved ${TOPICS_FOLDER_NAME}/${name} to ${PROJECTS_FOLDER_NAME}/`)
    }
  }
  removeLeftEmpty(topics)
}

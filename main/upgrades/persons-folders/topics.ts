import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { PRIVATE_FOLDER_NAME, PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { PlainError } from '../../base/plain-error.ts'
import { PROJECT_ID_FILE_NAME, PROJECTS_FOLDER_NAME } from '../../projects/projects/project.ts'
import { attempt } from '../layout/moving.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { entryExists, moveEntryWhole, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { SETTINGS_FILE_NAME, TOPIC_FILE_NAME, TOPICS_FOLDER_NAME } from '../old-names.ts'
import type { OldThings } from '../old-things.ts'
import { emptyReport, whyTaken, type UpgradeReport } from '../report.ts'

/** Converts what earlier versions called topics to projects. If a project already has the name, the topic is left for the person. */
export function moveTopicsToProjects({ old, rootDir }: Pick<UpgradeFacts, 'old' | 'rootDir'>): UpgradeReport {
  const report = emptyReport()
  const [topics, projects] = [TOPICS_FOLDER_NAME, PROJECTS_FOLDER_NAME].map((name) => path.join(rootDir, name))
  // Compare with the listing, because a disk that ignores case would also find another folder.
  if (readEntries(rootDir).includes(TOPICS_FOLDER_NAME) && holdsTopics(topics)) moveTopics(topics, projects, old, report)
  for (const name of readDirs(projects)) {
    const folder = path.join(projects, name)
    if (!readEntries(folder).includes(TOPIC_FILE_NAME) || !old.includes(path.join(folder, TOPIC_FILE_NAME))) continue
    const [topic, file] = [TOPIC_FILE_NAME, PROJECT_FILE_NAME].map((each) => path.join(folder, each))
    attempt(report, topic, () => {
      if (entryExists(file)) throw new PlainError(whyTaken(file))
      moveEntryWhole(topic, file)
      report.done.push(`renamed ${name}/${TOPIC_FILE_NAME} to ${PROJECT_FILE_NAME}`)
    })
  }
  return report
}

/** Whether a folder has a file by which the betas recognized a topic. The person may have their own folder with the same name. */
const isTopic = (folder: string) =>
  readEntries(folder).some((name) => name === TOPIC_FILE_NAME || name === PROJECT_ID_FILE_NAME) ||
  readEntries(path.join(folder, PRIVATE_FOLDER_NAME)).includes(SETTINGS_FILE_NAME)
const holdsTopics = (folder: string) => readDirs(folder).some((name) => isTopic(path.join(folder, name)))

function moveTopics(topics: string, projects: string, old: OldThings, report: UpgradeReport) {
  if (old.isFirstLook && !entryExists(projects)) {
    moveEntryWhole(topics, projects)
    report.done.push(`moved ${TOPICS_FOLDER_NAME}/ to ${PROJECTS_FOLDER_NAME}/`)
    return
  }
  const names = readEntries(topics).filter((name) => !isFileManagerRecord(name) && old.includes(path.join(topics, name)))
  // Move topics last, because a continued launch recognizes the folder by them.
  const rank = (name: string) => Number(isTopic(path.join(topics, name)))
  for (const name of names.toSorted((a, b) => rank(a) - rank(b))) {
    const [from, to] = [topics, projects].map((folder) => path.join(folder, name))
    attempt(report, from, () => {
      if (entryExists(to)) throw new PlainError(whyTaken(to))
      moveEntryWhole(from, to)
      report.done.push(`moved ${TOPICS_FOLDER_NAME}/${name} to ${PROJECTS_FOLDER_NAME}/`)
    })
  }
  removeLeftEmpty(topics)
}

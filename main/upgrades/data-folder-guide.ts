/*
 * Builds a Markdown guide to the workspace and its data folder, and writes it into the data folder
 * when the file there differs. Folder and file names are mostly filled in from the constants that
 * the app itself uses, so a renamed one reaches the guide at the next write. The descriptions of
 * the record formats are plain prose, and have to be changed by hand along with the formats.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import {
  MEMORY_FOLDER_NAME,
  PRIVATE_FOLDER_NAME,
  PROJECT_FILE_NAME,
  SKILLS_FOLDER_NAME,
  WORKSPACE_DATA_ENTRIES,
  workspaceLayout,
} from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { BLOBS_FOLDER_NAME } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { DRAFT_FILE_NAME } from '../draft-files/draft-file.ts'
import { PROJECT_ID_FILE_NAME, PROJECTS_FOLDER_NAME } from '../projects/projects/project.ts'
import { readNow } from './read-now.ts'

const DATA_DIR_README_FILE_NAME = 'README.md'
/**
 * Spelled out here rather than imported, so a change of this folder's name elsewhere doesn't reach
 * the guide.
 */
const FILES_FOLDER_NAME = 'Files'

/** Explains the app's folder to other coding agents that are opened in the workspace. */
function dataDirReadme(): string {
  // The escaped backticks belong to the text and make the name a code span in Markdown.
  const own = `\`${PRIVATE_FOLDER_NAME}/\``
  const { chats, devices, drafts } = WORKSPACE_DATA_ENTRIES
  // Depends on constants alone. A date or a path of this computer in it would make the comparison
  // before writing fail more often, and the file would be rewritten for nothing.
  return [
    `# \`${PRIVATE_FOLDER_NAME}\``,
    '',
    `This folder is Tesselwick's, and Tesselwick rewrites this file at every launch. Read anything in ${own}; write nothing here.`,
    '',
    '## The workspace',
    '',
    `The folders beside ${own} are the person's, free to read and edit:`,
    '',
    `- \`${FILES_FOLDER_NAME}/\`: kept work, a folder per piece of work.`,
    `- \`${PROJECTS_FOLDER_NAME}/<Name>/${PROJECT_FILE_NAME}\`: a project, its \`${PROJECT_FILE_NAME}\` the instructions every chat filed under it reads. Leave its \`${PROJECT_ID_FILE_NAME}\` where it is: it names the project, so a renamed folder keeps its chats.`,
    `- \`${MEMORY_FOLDER_NAME}/<name>.md\`: one memory per Markdown note.`,
    `- \`${SKILLS_FOLDER_NAME}/<name>/SKILL.md\`: a skill per folder.`,
    `- \`${PROJECT_FILE_NAME}\`: instructions every chat reads.`,
    '',
    `## In ${own}`,
    '',
    `- \`${chats}/<id>/\`: one folder per chat. \`<session>.<device>.jsonl\` is one session's log as one device wrote it: JSON Lines, one record per line, \`t\` naming the record. A \`session\` record opens it; a \`message\` record's words are in the \`part\` records whose \`part.metadata.messageId\` names it, and the newest record of a part's id stands. \`settings.<device>.jsonl\` holds \`set\` records, the newest per \`session\` and \`field\` standing, and \`${BLOBS_FOLDER_NAME}/\` the bytes a part names.`,
    `- \`${devices}/<device>/\`: per-device \`.jsonl\` stores, each written by its own device alone: a \`set\` or \`del\` line per change, the newest line per \`key\` across devices standing.`,
    `- \`${drafts}/<date>/${DRAFT_FILE_NAME}\`: a message the person has not sent yet, with what goes with it beside it.`,
    '',
  ].join('\n')
}

/** Writes the guide if its text has changed. Returns whether it did. */
export function writeDataDirReadme(rootDir: string): boolean {
  const { dataDir } = workspaceLayout(rootDir)
  const file = path.join(dataDir, DATA_DIR_README_FILE_NAME)
  const text = dataDirReadme()
  // Compares the whole text, so an edit made by hand also counts as a difference and is
  // overwritten. When nothing differs, the disk is left untouched.
  if (readNow(file) === text) return false
  // The folder has to exist before the file is put in it. With `recursive`, missing parents are
  // created and an existing folder is no error.
  mkdirSync(dataDir, { recursive: true })
  replaceOwnFileSync(file, text, {})
  // Reached only once the file is replaced, since errors from either step go to the caller.
  return true
}

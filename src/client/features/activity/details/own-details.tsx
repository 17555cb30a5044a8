/*
 * Draws the details of one action of the person. `OwnDetails` asks `pathOf` whether the action is
 * about a single file or folder; if so, `PathDetails` loads that item together with its parent
 * folder and shows its information. Without such a path, or when the item is gone or didn't load,
 * `OtherDetails` describes the action in words, with `Facts` adding rows that suit its kind and
 * `Names` listing several things. Both ways take their labels from `WORDS`.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { useComputerFolder } from '../../../common/files/folders/computer-folder.ts'
import { useFileItem } from '../../../common/files/info/info-item.ts'
import { InfoRow } from '../../../common/files/info/info-frame.tsx'
import { FileInfo, FolderInfo } from '../../../common/files/info/info-views.tsx'
import { placeOfAction } from '../row-places.ts'
import { actionText, fileOfPage } from '../row-words.ts'
import type { ActionEntry } from '../timeline/timeline.ts'
import { AddressFact, FolderFact, OwnInfo, Section, WhenRow } from './facts.tsx'
import { isGone } from './is-gone.ts'
import { OpenButton } from './open-button.tsx'

/**
 * Where `open` is missing, the readers fall back to 'Open'. The label doesn't decide whether there
 * is a button: `OpenButton` renders nothing when `placeOfAction` gives it no target.
 */
type Words = { did: string; open?: string }

/** For each kind of action, the label of its time and the label of the button that opens its place. */
const WORDS: Readonly<Record<PersonAction['kind'], Words>> = {
  folder: { did: 'Opened', open: 'Open folder' },
  file: { did: 'Opened', open: 'Open file' },
  'open-with': { did: 'Opened', open: 'Open file' },
  edit: { did: 'Edited', open: 'Open file' },
  move: { did: 'Moved', open: 'Open folder' },
  copy: { did: 'Copied', open: 'Open folder' },
  rename: { did: 'Renamed', open: 'Show in folder' },
  trash: { did: 'Removed' },
  'new-folder': { did: 'Made', open: 'Open folder' },
  chat: { did: 'Read', open: 'Open chat' },
  page: { did: 'Visited', open: 'Open page' },
  download: { did: 'Downloaded', open: 'Open file' },
  app: { did: 'When', open: 'Open Apps' },
  update: { did: 'Updated', open: 'What’s new' },
  permission: { did: 'Answered', open: 'Open chat' },
  error: { did: 'Shown' },
  screen: { did: 'Opened', open: 'Open' },
  setting: { did: 'Changed', open: 'Open setting' },
  capped: { did: 'When' },
}

/** Details of something the person did. A file or folder that still exists shows the same information as in Files. */
export function OwnDetails({ entry }: { entry: ActionEntry }) {
  // Two components, because hooks can't be called conditionally: `PathDetails` reads a folder,
  // which an action without a path doesn't have.
  const path = pathOf(entry.action)
  return path === undefined ? <OtherDetails entry={entry} /> : <PathDetails entry={entry} path={path} />
}

/** The one file or folder that a row is about. */
function pathOf(action: PersonAction): string | undefined {
  switch (action.kind) {
    case 'folder':
    case 'file':
    case 'open-with':
    case 'edit':
    case 'new-folder':
    case 'download':
      return action.path
    case 'rename':
      // The item now lives under its new path; the old one would look gone.
      return action.to
    default:
      // Moves, copies and removals have no case above because they can be about several things,
      // which `Names` lists.
      return fileOfPage(action)
  }
}

function PathDetails({ entry, path }: { entry: ActionEntry; path: string }) {
  // A missing `item` alone doesn't prove that the file is gone, so the parent folder is read as
  // well and `isGone` judges by its listing.
  const read = useComputerFolder(folderOf(path))
  const item = useFileItem(path)
  const { action, at } = entry
  const { did, open = 'Open' } = WORDS[action.kind]
  // Waits for the folder, so that a file that has gone doesn't first appear as if it were still
  // there.
  if (read.isPending) return null
  // If /home/ann/a.md is missing from the full listing of /home/ann, this is '/home/ann' and
  // becomes the 'Was in' row.
  const goneFrom = isGone(path, read) ? folderOf(path) : undefined
  // Without an item but also without proof that it is gone, `goneFrom` stays undefined, so the
  // fallback keeps its button and doesn't say 'No longer there'.
  if (!item || goneFrom !== undefined) return <OtherDetails entry={entry} goneFrom={goneFrom} />
  // `key={path}` mounts the information anew for another path, so that no state of the previous
  // file carries over.
  return (
    <>
      {item.kind === 'folder' ? <FolderInfo item={item} key={path} /> : <FileInfo item={item} key={path} />}
      <WhenRow at={at} did={did} under />
      <div className="px-3 pt-1 pb-4">
        <OpenButton label={open} target={placeOfAction(action)} />
      </div>
    </>
  )
}

/** `goneFrom` is the folder that the file or folder used to be in. */
function OtherDetails({ entry, goneFrom }: { entry: ActionEntry; goneFrom?: string | undefined }) {
  const { action, at } = entry
  const { context, title } = actionText(action, osConventions())
  const { did, open = 'Open' } = WORDS[action.kind]
  // Also true for an action that has no path at all, which therefore keeps its context and its
  // button.
  const isThere = goneFrom === undefined
  return (
    <>
      <OwnInfo
        end={isThere && <OpenButton label={open} target={placeOfAction(action)} />}
        entry={entry}
        sub={isThere ? context : 'No longer there'}
        title={title}
      >
        <WhenRow at={at} did={did} />
        {!isThere && <FolderFact label="Was in" path={goneFrom} />}
        <Facts action={action} />
      </OwnInfo>
      <Names action={action} />
    </>
  )
}

function Facts({ action }: { action: PersonAction }) {
  switch (action.kind) {
    case 'move':
    case 'copy':
      return (
        <>
          <FolderFact label="From" path={action.from} />
          <FolderFact label="To" path={action.to} />
        </>
      )
    case 'trash':
      // The folder of the first path stands for all of them. Without paths there is nothing to
      // take it from, so the row is left out.
      return action.paths.length > 0 && <FolderFact label="From" path={folderOf(action.paths[0])} />
    case 'page':
      // A page that stands for a file gets here only when that file is gone or didn't load, and
      // then shows no address.
      return fileOfPage(action) === undefined && <AddressFact url={action.url} />
    case 'download':
      return action.url !== undefined && <AddressFact label="From" url={action.url} />
    case 'permission':
      return (
        <>
          <InfoRow label="Chat">{action.title}</InfoRow>
          {action.path !== undefined && <FolderFact label="Where" path={action.path} />}
        </>
      )
    case 'update':
      return <InfoRow label="Before">{action.from}</InfoRow>
    case 'setting':
      return <InfoRow label="Now">{action.value}</InfoRow>
    default:
      return null
  }
}

/** Lists the names when several things were moved or copied together. */
function Names({ action }: { action: PersonAction }) {
  if (action.kind !== 'trash' && action.kind !== 'move' && action.kind !== 'copy') return null
  // `more` counts things beyond the names that are kept: 3 names and a `more` of 2 give the title
  // '5 things' and the last line 'and 2 more'.
  const { more = 0 } = action
  const names = action.kind === 'trash' ? action.paths.map(nameOf) : action.names
  if (names.length < 2) return null
  return (
    <Section title={`${names.length + more} things`}>
      <ul className="text-[13px]/[18px]">
        {names.map((name, index) => (
          <li className="py-0.5 wrap-anywhere select-text" key={`${index} ${name}`}>
            {name}
          </li>
        ))}
        {more > 0 && <li className="py-0.5 text-muted-foreground">and {more} more</li>}
      </ul>
    </Section>
  )
}

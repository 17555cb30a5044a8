/*
 * Shows what agents may use on this computer and lets the person change it. One live query feeds
 * all sections, and changes are sent as RPC calls without touching the shown levels here; those
 * follow with the next live value. Two more queries find out which folders macOS blocks and which
 * are missing, lost or silent. Changes run through `changing`, which turns a failure into a toast.
 * If closing a folder ended access that chats or projects had, its row shows a note from which
 * this can be undone.
 */
import { useQuery } from '@tanstack/react-query'
import { File, FolderPlus, House, Lock } from 'lucide-react'
import { useState } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { DeleteWithProgressDialog } from '../../../common/base/delete-with-progress.tsx'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { ChatName } from '../../chat/transcript/notes/chat-name.tsx'
import { MacAppIcon } from '../../chat/transcript/permission-asks/mac-app-icon.tsx'
import { useGrowingList } from '../growing-list.tsx'
import { SettingRow, SettingsRows, SettingsSection, SettingSwitch } from '../../../common/settings/settings-section.tsx'
import { FixedRow, FolderRow, FolderTile, LostNote, PermissionRow, PlaceRow, PlaceTile, type FolderRule } from './folder-rows.tsx'
import { APP_LEVELS, LevelSelect } from './level-select.tsx'
import { nestFolders } from './nest-folders.ts'
import { PLACE_WORDS } from './place-words.ts'
import { SandboxOffSection } from './sandbox-off.tsx'

/**
 * The permissions once they are there and readable, without the `undefined` and `null` handled in
 * `PermissionsSection`.
 */
type Shown = NonNullable<Awaited<ReturnType<typeof usePermissions>>>

/**
 * Gives `undefined` as long as there is no value, and `null` if the permissions can't be read.
 */
const usePermissions = () => useQuery(liveOptions(rpcClient.permissions.live.get)()).data

/** What the agent may use on this computer: places, folders and apps, each with its access level. */
export function PermissionsSection() {
  const permissions = usePermissions()
  // Has to be told apart from `null`: otherwise the message about a damaged file, with its reset
  // button, would appear while the permissions are still loading.
  if (permissions === undefined) return null
  if (permissions === null) return <UnreadablePermissions />
  const { apps, sandboxOff, sandboxOpenedBy, untouched } = permissions
  return (
    <>
      {sandboxOff && <SandboxOffSection openedBy={sandboxOpenedBy} reason={sandboxOff} />}
      <FoldersSection permissions={permissions} />
      {permissions.given.length > 0 && <GivenSection permissions={permissions} />}
      {apps.length > 0 && <AppsSection apps={apps} />}
      <AlwaysOpenSection permissions={permissions} />
      <AlwaysClosedSection permissions={permissions} />
      {!untouched && <ResetRow />}
    </>
  )
}

/**
 * Catches the failure itself, so callers can drop the returned promise with `void`. The promise
 * also resolves after a failure, so don't take that as a sign of success. Without a reason to
 * show, the toast gets no description.
 */
const changing = (failure: string, change: Promise<unknown>) =>
  change.catch((cause: unknown) => toast.error(failure, { cause, description: reasonOf(cause) || undefined }))
const changingAccess = <Answer,>(name: string, change: Promise<Answer>) => changing(`Couldn’t change the access for “${name}”`, change)

const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })
/**
 * The most items in the list of ended folders, counting “… more” as one.
 */
const MOST_NAMED = 4

/**
 * The answer if closing a folder ended something. The call can also answer `null`, and then there
 * is no note.
 */
type Closed = NonNullable<Awaited<ReturnType<typeof rpcClient.permissions.setFolderLevel.call>>>

/**
 * Chats and projects lose what they had in a folder that is closed, which the person may not have had in mind. Shown in the folder's row, where
 * it covers no other one.
 */
function EndedNote({ closed: { ended, id }, onUndone }: { closed: Closed; onUndone: () => void }) {
  const names = ended.map((path) => `“${nameOf(path)}”`)
  // Four names are all shown. Of six, the first three are shown and then “3 more” (6 - 4 + 1),
  // which makes four items again. The smallest possible rest is “2 more”, for five names.
  const named = names.length > MOST_NAMED ? [...names.slice(0, MOST_NAMED - 1), `${names.length - MOST_NAMED + 1} more`] : names
  // `onUndone` removes the note, and it runs only after the call has succeeded. If undoing fails,
  // the note stays and the person can try again.
  const undo = () => void changing('Couldn’t undo this', rpcClient.permissions.undoClosing.call({ id }).then(onUndone))
  return (
    <p className="mt-1 flex flex-wrap items-center gap-x-2 gap-y-1 text-xs" role="status">
      This ended what chats and projects were allowed to do in {LIST.format(named)}.
      <Button onClick={undo} size="xs" type="button" variant="outline">
        Undo
      </Button>
    </p>
  )
}

/**
 * The type of `place` is taken from `PlaceRow`, so it leaves out `output` as well.
 */
type ListRow = { kind: 'place'; place: Parameters<typeof PlaceRow>[0]['place'] } | { kind: 'folder'; folder: FolderRule; isNested: boolean }

/** The places in order, each followed by the folders in it. The folders outside of all places come last. */
function rowsOf({ folders, places }: Pick<Shown, 'folders' | 'places'>): ListRow[] {
  const { elsewhere, under } = nestFolders(places, folders)
  // The default covers places that have no folders in them, for which `under` has no entry.
  const rows = (list: readonly FolderRule[] = [], isNested: boolean) =>
    list.map((folder): ListRow => ({ kind: 'folder', folder, isNested }))
  // Folders in `output` have no place row to stand below, so they are listed without indentation
  // before those outside of all places. With the places documents and output, and one folder in
  // each and one elsewhere, the order is: documents, its folder, the folder in output, the one
  // elsewhere.
  return [
    ...places.flatMap((place): ListRow[] => {
      const { id, level, paths } = place
      // The folder for the person's own files is always open, so it is shown among the fixed rows below.
      return id === 'output' ? [] : [{ kind: 'place', place: { id, level, paths } }, ...rows(under.get(id), true)]
    }),
    ...rows([...(under.get('output') ?? []), ...elsewhere], false),
  ]
}

function FoldersSection({ permissions }: { permissions: Shown }) {
  const { home } = permissions
  const rows = rowsOf(permissions)
  // Only the first `shown` rows are rendered, and `end` stands after them. The row for the rest of
  // the home folder waits until `shown` has reached the full length, so it doesn't appear in the
  // middle of the list.
  const { end, shown } = useGrowingList(rows.length)
  const open = permissions.folders.filter(({ level }) => level === 'allow').map(({ path }) => path)
  const openPlaces = permissions.places.filter(({ level }) => level === 'allow').map(({ id }) => id)
  // `queryKey` has to come after the spread, because it replaces the general key. With the open
  // folders and places in it, changing a level to or from `allow` asks macOS again instead of
  // reusing an answer about other folders.
  const blocked = useQuery({
    ...rpcClient.permissions.blockedByMacos.queryOptions(),
    queryKey: [...rpcClient.permissions.blockedByMacos.queryKey(), open, openPlaces],
    // The person may have changed the system's settings meanwhile.
    refetchOnWindowFocus: 'always',
  }).data
  // Includes folders of all levels, because a closed one can go missing too. As part of the key
  // below, the list makes the query run again when a folder is added or removed.
  const folders = permissions.folders.map(({ path }) => path)
  const away = useQuery({
    ...rpcClient.permissions.missingFolders.queryOptions(),
    queryKey: [...rpcClient.permissions.missingFolders.queryKey(), folders],
    refetchOnWindowFocus: 'always',
  }).data
  // False until the query has answered, so no row claims a loss that isn't known yet. One lost
  // path is enough for a place with several.
  const isLost = (paths: readonly string[]) => away?.lost.some((path) => paths.includes(path)) ?? false
  const isBlocked = (paths: readonly string[]) => blocked?.some((path) => paths.includes(path)) ?? false

  // There is one note for the whole list, so changing another level replaces it. `row` is the id
  // of a place or the path of a folder, and `noteOf` has to be called with the same value.
  const [closed, setClosed] = useState<{ row: string; closed: Closed }>()
  const noteOf = (row: string) => closed?.row === row && <EndedNote closed={closed.closed} onUndone={() => setClosed(undefined)} />
  // The change is already running when it is passed in. The old note goes at once, and a new one
  // comes only if the answer isn't `null`. A failure is thrown on from the `await`, so no note is
  // set and `changingAccess` shows the toast.
  async function setLevel(row: string, change: Promise<Closed | null>) {
    setClosed(undefined)
    const answer = await change
    if (answer) setClosed({ row, closed: answer })
  }

  async function add() {
    const chosen = await rpcClient.utils.showFolderPicker.call({ buttonLabel: 'Add', message: 'Choose a folder to set its access' })
    // A folder that is already listed, also as a place, keeps its level.
    const places = permissions.places.flatMap(({ paths }) => (paths.length === 1 ? paths : []))
    // Ends here if the picker gave no folder. Only places with a single path count as listed. If a
    // place has two paths and one of them is chosen, it can still get a rule of its own, and its
    // row then stands below the place.
    if (!chosen || places.includes(chosen.path) || permissions.folders.some(({ path }) => path === chosen.path)) return
    // Starts at “Ask first”, so adding a folder doesn't open it yet. The person sets the level in
    // the new row.
    await rpcClient.permissions.setFolderLevel.call({ level: 'ask', path: chosen.path })
  }
  return (
    <SettingsSection title="Folders">
      <SettingsRows>
        <SettingSwitch
          anchor="every-folder"
          help="Agents open folders set to “Ask first” without asking. They still ask for passwords and keys."
          isOn={permissions.dangerouslyAllowEveryFolder}
          onChange={(enabled) => void changing('Couldn’t change the setting', rpcClient.permissions.setEveryFolder.call({ enabled }))}
        />
      </SettingsRows>
      <SettingsRows>
        {rows.slice(0, shown).map((row) => {
          if (row.kind === 'place') {
            // The id is also what the note is stored under, so `setLevel` and `noteOf` below both
            // use it.
            const { id, paths } = row.place
            return (
              <PlaceRow
                isBlocked={isBlocked(paths)}
                key={id}
                note={
                  <>
                    {isLost(paths) && <LostNote />}
                    {noteOf(id)}
                  </>
                }
                onSelect={(level) =>
                  void changingAccess(PLACE_WORDS[id].name, setLevel(id, rpcClient.permissions.setPlaceLevel.call({ level, place: id })))
                }
                place={row.place}
              />
            )
          }
          // The path identifies a folder everywhere here: as the key, for its note and in the
          // calls. `isBlocked` and `isLost` take a list because places can have several paths, so
          // the single path is wrapped.
          const { path } = row.folder
          return (
            <FolderRow
              folder={row.folder}
              home={home}
              isBlocked={isBlocked([path])}
              isLost={isLost([path])}
              isMissing={away?.missing.includes(path) ?? false}
              isNested={row.isNested}
              isSilent={away?.silent.includes(path) ?? false}
              key={path}
              note={noteOf(path)}
              onRemove={() => void changing(`Couldn’t remove “${nameOf(path)}”`, rpcClient.permissions.removeFolder.call({ path }))}
              onSelect={(level) =>
                void changingAccess(nameOf(path), setLevel(path, rpcClient.permissions.setFolderLevel.call({ level, path })))
              }
            />
          )
        })}
        {end}
        {shown === rows.length && !permissions.folders.some(({ path }) => path === home) && <RestOfHomeRow />}
      </SettingsRows>
      <Button
        className="justify-self-start"
        onClick={() => void changing('Couldn’t add the folder', add())}
        size="sm"
        type="button"
        variant="outline"
      >
        <FolderPlus size={16} />
        Add folder…
      </Button>
    </SettingsSection>
  )
}

/**
 * Left out if the home folder has a row of its own, because that row already states the level and
 * this text could contradict it.
 */
const RestOfHomeRow = () => (
  <FixedRow
    line="Agents read it without asking, and ask before they change it"
    mark={<PlaceTile icon={House} />}
    name="The rest of your home folder"
    status="Can be read"
  />
)

/** Folders that the person has opened to a single chat, on a card or with a message. */
function GivenSection({ permissions: { given } }: { permissions: Shown }) {
  // The same path can be given to more than one chat. A row is therefore identified by chat and
  // path together, in its key and when the access is taken back.
  const { end, shown } = useGrowingList(given.length)
  return (
    <SettingsSection title="Allowed in single chats">
      <SettingsRows>
        {given.slice(0, shown).map(({ chatId, isFile, path }) => (
          <PermissionRow
            key={`${chatId} ${path}`}
            line={
              <>
                <ChatName chat={chatId}>An earlier chat</ChatName> · <FolderTrail path={path} wrap />
              </>
            }
            mark={isFile ? <PlaceTile icon={File} /> : <FolderTile />}
            name={nameOf(path)}
          >
            <Button
              aria-label={`Remove access to ${nameOf(path)}`}
              onClick={() =>
                void changing(`Couldn’t remove access to “${nameOf(path)}”`, rpcClient.permissions.takeBack.call({ chatId, path }))
              }
              size="sm"
              type="button"
              variant="outline"
            >
              Remove
            </Button>
          </PermissionRow>
        ))}
        {end}
      </SettingsRows>
    </SettingsSection>
  )
}

/**
 * Apps have no “Read only” among their levels, so a stored `readOnly` is shown as “Not allowed”;
 * otherwise the select would have a value without an item. Showing it this way changes nothing in
 * the stored level until the person chooses one. The name identifies the app in the calls.
 */
const AppsSection = ({ apps }: Pick<Shown, 'apps'>) => (
  <SettingsSection title="Apps">
    <SettingsRows>
      {apps.map(({ level, name }) => (
        <PermissionRow key={name} mark={<MacAppIcon app={name} />} name={name}>
          <LevelSelect
            label={name}
            level={level === 'readOnly' ? 'never' : level}
            levels={APP_LEVELS}
            onRemove={() => void changing(`Couldn’t remove “${name}”`, rpcClient.permissions.removeApp.call({ name }))}
            onSelect={(chosen) => void changingAccess(name, rpcClient.permissions.setAppLevel.call({ level: chosen, name }))}
          />
        </PermissionRow>
      ))}
    </SettingsRows>
  </SettingsSection>
)

function AlwaysOpenSection({ permissions: { alwaysOpen, places } }: { permissions: Shown }) {
  const { caches, chats, programs, workFolders } = alwaysOpen
  // `rowsOf` leaves this place out of the list of folders, so its paths get their rows here. If
  // there is no such place, there is no row.
  const own = places.find(({ id }) => id === 'output')?.paths ?? []
  // Caches and programs can have several paths, which gives several rows with the same name. That
  // is why the key below contains the path as well.
  const rows = [
    ...own.map((path) => ({ name: 'Your Tesselwick folder', path, status: 'Open' })),
    { name: 'Work folders', line: 'Each chat has one of its own', path: workFolders, status: 'Open' },
    { name: 'Your chats', path: chats, status: 'Read only' },
    ...caches.map((path) => ({ name: 'Caches', line: 'Files that programs can recreate', path, status: 'Read only' })),
    ...programs.map((path) => ({ name: 'Installed programs', path, status: 'Read only' })),
  ]
  return (
    <SettingsSection title="Always open">
      <SettingsRows>
        {rows.map(({ path, ...row }) => (
          <FixedRow key={`${row.name} ${path}`} {...row} path={path} />
        ))}
      </SettingsRows>
    </SettingsSection>
  )
}

function AlwaysClosedSection({ permissions: { places } }: { permissions: Shown }) {
  // The passwords are the one entry here that the person can open, as a place in the list above.
  // At the level `allow` the row is left out, because “Closed” would be wrong.
  const hasPasswords = places.some(({ id, level }) => id === 'passwords' && level === 'allow')
  const rows = [
    ...(hasPasswords ? [] : [{ name: 'Saved passwords', line: 'In your system, browsers, mail apps and password managers' }]),
    { name: 'What runs when you log in', line: 'Or when you open a terminal' },
    { name: 'Tesselwick’s own data', line: 'Keys, sign-ins and these settings' },
  ]
  return (
    <SettingsSection title="Always closed">
      <SettingsRows>
        {rows.map(({ line, name }) => (
          <FixedRow key={name} line={line} mark={<PlaceTile icon={Lock} />} name={name} status="Closed" />
        ))}
      </SettingsRows>
    </SettingsSection>
  )
}

/**
 * The button only opens the dialog, and nothing is reset before the person confirms there.
 */
function ResetRow() {
  const [isAsking, setAsking] = useState(false)
  return (
    <SettingsRows>
      <SettingRow
        help="Sets every place back to “Ask first” and forgets everything else you allowed, including in chats."
        title="Start over"
      >
        <Button onClick={() => setAsking(true)} size="sm" type="button" variant="outline">
          Reset permissions…
        </Button>
      </SettingRow>
      <ResetDialog isOpen={isAsking} onOpenChange={setAsking} />
    </SettingsRows>
  )
}

/**
 * Used by the row above and by the message about unreadable permissions. The promise of the reset
 * goes to the dialog and not through `changing`, so this page shows no toast of its own for it.
 */
const ResetDialog = ({ isOpen, onOpenChange }: { isOpen: boolean; onOpenChange: (isOpen: boolean) => void }) => (
  <DeleteWithProgressDialog
    actionLabel="Reset"
    description="Tesselwick forgets which folders and apps you allowed or closed, in every chat and project on this computer, and asks again."
    onDelete={() => rpcClient.permissions.reset.call()}
    onOpenChange={onOpenChange}
    open={isOpen}
    title="Reset permissions?"
  />
)

/** Shown if the permissions can't be read. Until then the agent can't use anything, so that nothing is opened against the person's will. */
function UnreadablePermissions() {
  // While this message is shown it replaces all other sections, so resetting is the only thing to
  // do here. The sections come back when the live query gives permissions instead of `null`.
  const [isAsking, setAsking] = useState(false)
  return (
    <div className="grid justify-items-start gap-3" role="alert">
      <div>
        <p className="font-medium">Couldn’t read your permissions</p>
        <p className="text-muted-foreground">Their file on this computer is damaged. Until you reset them, agents can’t open any folder.</p>
      </div>
      <Button onClick={() => setAsking(true)} size="sm" type="button">
        Reset permissions…
      </Button>
      <ResetDialog isOpen={isAsking} onOpenChange={setAsking} />
    </div>
  )
}

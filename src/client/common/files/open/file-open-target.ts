import { skipToken, useQueries, useQuery } from '@tanstack/react-query'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { useOpenFile, useOpenFileWith, type OpenableFile } from './open-outside.ts'

type OpenWithCandidate = { appName: string; appPath: string; iconUrl: string | null; isDefault: boolean }

export function useFileOpenTarget(file?: OpenableFile) {
  const { data } = useQuery(rpcClient.files.openTarget.queryOptions({ input: file ? { path: file.hostPath } : skipToken }))
  const showOpen = file !== undefined && data !== undefined && (data.appName !== null || data.opensUnnamed)
  return {
    appName: data?.appName ?? undefined,
    iconUrl: data?.iconUrl ?? undefined,
    isPending: data === undefined,
    /** Set if the system would choose this app itself. */
    launchAppPath: data?.launchAppPath ?? undefined,
    openLabel: data?.appName ? `Open in ${data.appName}` : 'Open',
    opensUnnamed: data?.opensUnnamed ?? false,
    showOpen,
    showOpenWith: showOpen && isMacOS(),
  }
}

const candidatesOf = (hostPath: string | undefined) =>
  rpcClient.files.openCandidates.queryOptions({ input: hostPath === undefined ? skipToken : { path: hostPath } })

function useFileOpenCandidates({ hostPath }: OpenableFile, enabled: boolean) {
  const { data, isError, isPending } = useQuery(candidatesOf(enabled ? hostPath : undefined))
  return { apps: data?.apps ?? [], isError, isPending: enabled && isPending }
}

/** Returns the programs that can open all of the given files. */
export function useSharedFileOpenCandidates(files: readonly OpenableFile[], enabled: boolean) {
  const asked = enabled ? onePerKind(files) : []
  const answers = useQueries({ queries: asked.map(({ hostPath }) => candidatesOf(hostPath)) })
  const lists = answers.map(({ data }) => data?.apps).filter((apps) => apps !== undefined)
  return {
    apps: lists.length === answers.length ? sharedApps(lists) : [],
    isError: answers.some(({ isError }) => isError),
    isPending: answers.some(({ isPending }) => isPending),
  }
}

/** The programs for a file depend on its extension, so one file of each is enough. Each file without an extension is asked about. */
function onePerKind<File extends OpenableFile>(files: readonly File[]): File[] {
  const kinds = new Map<string, File>()
  for (const file of files) {
    const extension = /[^/\\](\.[^./\\]+)$/.exec(file.hostPath)?.[1].toLowerCase()
    const kind = extension ?? file.hostPath
    if (!kinds.has(kind)) kinds.set(kind, file)
  }
  return Array.from(kinds.values())
}

/** Returns the programs that are in every list. One is the default only if it is in all of them. */
function sharedApps(answers: readonly (readonly OpenWithCandidate[])[]): OpenWithCandidate[] {
  const [first = [], ...others] = answers
  return first.flatMap((app) => {
    const same = others.map((apps) => apps.find(({ appPath }) => appPath === app.appPath))
    return same.every((other) => other !== undefined)
      ? [{ ...app, isDefault: app.isDefault && same.every(({ isDefault }) => isDefault) }]
      : []
  })
}

/** The system's file manager. The window asks for it only once. */
export function useFileManagerApp() {
  return useQuery(
    rpcClient.utils.fileManagerApp.queryOptions({
      enabled: isMacOS(),
      refetchOnMount: false,
      refetchOnReconnect: false,
      refetchOnWindowFocus: false,
      staleTime: Infinity,
    }),
  ).data
}

/** What a viewer needs to render its Open control. Turn `loadCandidates` off if it doesn't offer other programs. */
export function useFileOpenControl(file: OpenableFile, { loadCandidates = true }: { loadCandidates?: boolean } = {}) {
  const target = useFileOpenTarget(file)
  const [openFile, openFileWith] = [useOpenFile(), useOpenFileWith()]
  const asksForOthers = loadCandidates && isMacOS()
  const { apps, isError, isPending } = useFileOpenCandidates(file, asksForOthers)
  return {
    ...target,
    open: () => (target.launchAppPath ? openFileWith(file, target.launchAppPath) : openFile(file)),
    showOpenWithDropdown: target.showOpen && asksForOthers && (isPending || isError || apps.length > 1),
  }
}

import type { Logger } from '@tesselwick/shared/logger.ts'
import type {
  AnswerHead,
  CertificateAsk,
  Credentials,
  Download,
  DownloadPlace,
  GuestRequest,
  Header,
  Partition,
  PermissionAnswer,
  PermissionAsk,
  RequestFilter,
  RequestVerdict,
  SignInQuestion,
} from './types/partitions.ts'

type Handlers = Pick<
  Partition,
  'beforeRequest' | 'beforeHeaders' | 'onHeaders' | 'onPermission' | 'onSignIn' | 'onCertificate' | 'onDownload'
>
/** A handler, and the requests that it wants. */
type Watched = { handler: unknown; only: RequestFilter }

/** The handlers of a partition and their combined answers, independent of the browser. */
export type PartitionRules = {
  handlers: Handlers
  /** Which requests and which responses the handlers want to judge. */
  watched(): {
    requests: RequestFilter[]
    answers: RequestFilter[]
    isSignInAsked: boolean
    isDownloadAsked: boolean
    isPermissionAsked: boolean
  }
  verdictOn(request: GuestRequest): Promise<RequestVerdict>
  /** Undefined if no handler changes the headers. */
  headersToSend(request: GuestRequest): Header[] | undefined
  headersToShow(request: GuestRequest, answer: AnswerHead): Header[] | undefined
  permissionFor: (ask: PermissionAsk) => Promise<PermissionAnswer | undefined>
  credentialsFor: (ask: SignInQuestion) => Promise<Credentials | undefined>
  isTrusted: (ask: CertificateAsk) => Promise<boolean>
  placeOf: (download: Download) => Promise<DownloadPlace | undefined>
}

const schemeOf = (address: string) => address.slice(0, address.indexOf(':') + 1).toLowerCase()
const covers = ({ kinds, schemes }: RequestFilter, { kind, address }: GuestRequest) =>
  (!kinds || kinds.includes(kind)) && (!schemes || schemes.includes(schemeOf(address)))

/** A handler that fails counts as a no. `changed` is called whenever the result of `watched` changes. */
export function createPartitionRules(logger: Pick<Logger, 'error'>, changed = () => {}): PartitionRules {
  const requests: (Watched & { handler: Parameters<Partition['beforeRequest']>[0] })[] = []
  const sent: (Watched & { handler: Parameters<Partition['beforeHeaders']>[0] })[] = []
  const shown: (Watched & { handler: Parameters<Partition['onHeaders']>[0] })[] = []
  const permissions: Parameters<Partition['onPermission']>[0][] = []
  const signIns: Parameters<Partition['onSignIn']>[0][] = []
  const certificates: Parameters<Partition['onCertificate']>[0][] = []
  const downloads: Parameters<Partition['onDownload']>[0][] = []

  function add<Entry>(list: Entry[], entry: Entry) {
    list.push(entry)
    changed()
    return () => {
      const at = list.indexOf(entry)
      if (at < 0) return
      list.splice(at, 1)
      changed()
    }
  }
  /** Returns the first answer that decides, or `refusal` if a handler fails. Handlers that are added meanwhile aren't asked. */
  async function firstOf<Ask, Answer>(
    handlers: ((ask: Ask) => Answer | undefined | Promise<Answer | undefined>)[],
    ask: Ask,
    refusal: Answer | undefined,
    isSaid: (answer: Answer | undefined) => boolean = (answer) => answer !== undefined,
  ): Promise<Answer | undefined> {
    for (const handler of Array.from(handlers)) {
      try {
        const answer = await handler(ask)
        if (isSaid(answer)) return answer
      } catch (error) {
        logger.error('A rule of a partition failed', error)
        return refusal
      }
    }
    return undefined
  }

  return {
    handlers: {
      beforeRequest: (handler, only = {}) => add(requests, { handler, only }),
      beforeHeaders: (handler, only = {}) => add(sent, { handler, only }),
      onHeaders: (handler, only = {}) => add(shown, { handler, only }),
      onPermission: (handler) => add(permissions, handler),
      onSignIn: (handler) => add(signIns, handler),
      onCertificate: (handler) => add(certificates, handler),
      onDownload: (handler) => add(downloads, handler),
    },
    watched: () => ({
      requests: [...requests, ...sent].map(({ only }) => only),
      answers: shown.map(({ only }) => only),
      isSignInAsked: signIns.length > 0,
      isDownloadAsked: downloads.length > 0,
      isPermissionAsked: permissions.length > 0,
    }),
    async verdictOn(request) {
      const asked = requests.filter(({ only }) => covers(only, request)).map(({ handler }) => handler)
      if (!asked.length && schemeOf(request.address) === 'file:') return 'block'
      return (await firstOf<GuestRequest, RequestVerdict>(asked, request, 'block', (verdict) => verdict !== 'pass')) ?? 'pass'
    },
    headersToSend: (request) => changedBy(sent, request, request.headers, (handler, headers) => handler({ ...request, headers })),
    headersToShow: (request, answer) =>
      changedBy(shown, request, answer.headers, (handler, headers) => handler(request, { ...answer, headers })),
    permissionFor: (ask) => firstOf<PermissionAsk, PermissionAnswer>(permissions, ask, false),
    credentialsFor: (ask) => firstOf(signIns, ask, undefined),
    isTrusted: async (ask) => (await firstOf(certificates, ask, false, Boolean)) ?? false,
    placeOf: (download) => firstOf(downloads, download, undefined),
  }

  function changedBy<Handler>(
    list: { handler: Handler; only: RequestFilter }[],
    request: GuestRequest,
    before: Header[],
    ask: (handler: Handler, headers: Header[]) => Header[] | undefined,
  ): Header[] | undefined {
    let headers: Header[] | undefined
    for (const { handler, only } of list) {
      if (!covers(only, request)) continue
      try {
        headers = ask(handler, headers ?? before) ?? headers
      } catch (error) {
        logger.error('A rule of a partition failed', error)
      }
    }
    return headers
  }
}

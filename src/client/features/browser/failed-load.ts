/** How a page failed to load: with an empty error response from the server, or without any response. */
export type FailedLoad = { url: string; httpStatus: number } | { url: string; errorCode: number; errorDescription: string }

/** What to show in place of the page. */
type FailedLoadCopy = { code: string; heading: string; summary: string }
type Words = Omit<FailedLoadCopy, 'code'>

const NOT_AVAILABLE = 'This page isn’t available'
const PAGE_NOT_WORKING = 'This page isn’t working'
const NOT_REACHED = 'This page can’t be reached'

const refused = (host: string): Words => ({ heading: NOT_REACHED, summary: `${host} refused to connect.` })
const tooSlow = (host: string): Words => ({ heading: NOT_REACHED, summary: `${host} took too long to respond.` })
const broken = (host: string): Words => ({ heading: NOT_REACHED, summary: `The connection to ${host} was interrupted.` })
const notSecure = (host: string): Words => ({
  heading: NOT_REACHED,
  summary: `${host} and this browser couldn’t agree on a secure connection.`,
})
const blocked = (host: string): Words => ({ heading: `${host} is blocked`, summary: 'Something on this computer keeps it from opening.' })
const offline = (): Words => ({ heading: 'You’re offline', summary: 'Check this computer’s connection to the internet.' })
const noFile = (_: string, url: string): Words => ({ heading: 'This file can’t be found', summary: `There’s nothing at ${url}.` })

/** By the browser's error codes. */
const NET_ERRORS: Readonly<Partial<Record<number, (host: string, url: string) => Words>>> = {
  [-6]: noFile,
  [-7]: tooSlow,
  [-10]: () => ({ heading: 'This file can’t be opened', summary: 'This app isn’t allowed to read it.' }),
  [-20]: blocked,
  [-21]: () => ({ heading: NOT_REACHED, summary: 'This computer’s network changed as the page loaded.' }),
  [-22]: blocked,
  [-100]: broken,
  [-101]: broken,
  [-102]: refused,
  [-104]: (host) => ({ heading: NOT_REACHED, summary: `${host} can’t be reached right now.` }),
  [-105]: (host) => ({ heading: NOT_REACHED, summary: `There’s no site named ${host}. Check the address for a typo.` }),
  [-106]: offline,
  [-107]: notSecure,
  [-109]: (host) => ({ heading: NOT_REACHED, summary: `${host} can’t be reached from this network.` }),
  [-113]: notSecure,
  [-118]: tooSlow,
  [-130]: () => ({ heading: NOT_REACHED, summary: 'The proxy that this computer uses isn’t answering.' }),
  [-137]: (host) => ({ heading: NOT_REACHED, summary: `The address of ${host} couldn’t be looked up.` }),
  [-300]: (_, url) => ({ heading: 'This address isn’t valid', summary: `Check ${url} for a typo.` }),
  [-301]: (_, url) => ({ heading: 'This address isn’t valid', summary: `Check ${url} for a typo.` }),
  [-310]: (host) => ({ heading: PAGE_NOT_WORKING, summary: `${host} sent you back and forth too often.` }),
  [-324]: (host) => ({ heading: PAGE_NOT_WORKING, summary: `${host} didn’t send any data.` }),
}

export function failedLoadCopy(failure: FailedLoad): FailedLoadCopy {
  const { url } = failure
  const host = URL.parse(url)?.hostname || url
  if ('httpStatus' in failure) return { code: `HTTP ERROR ${failure.httpStatus}`, ...httpErrorCopy(failure.httpStatus, host, url) }
  const { errorCode, errorDescription } = failure
  const words = NET_ERRORS[errorCode]?.(host, url) ?? {
    heading: NOT_AVAILABLE,
    summary: `The page at ${url} might be down right now, or it may have moved to a new address.`,
  }
  return { code: errorDescription.replace(/^net::/, '') || `Error ${errorCode}`, ...words }
}

function httpErrorCopy(status: number, host: string, url: string): Words {
  switch (status) {
    case 403:
      return { heading: `Access to ${host} was denied`, summary: 'You don’t have permission to see this page.' }
    case 404:
      return { heading: `This ${host} page can’t be found`, summary: `There’s no page at ${url}.` }
    case 410:
      return { heading: `This ${host} page can’t be found`, summary: 'It may have been moved or deleted.' }
    case 500:
    case 501:
    case 502:
    case 503:
      return { heading: PAGE_NOT_WORKING, summary: `${host} can’t handle this request right now.` }
    case 504:
      return { heading: PAGE_NOT_WORKING, summary: `${host} took too long to respond.` }
    default:
      return { heading: PAGE_NOT_WORKING, summary: 'If this keeps happening, contact the site’s owner.' }
  }
}

const CERTIFICATE_PROBLEMS: readonly (readonly [part: string, problem: string])[] = [
  ['DATE_INVALID', 'Its security certificate has expired or isn’t valid yet.'],
  ['AUTHORITY_INVALID', 'Your computer doesn’t trust whoever issued its security certificate.'],
  ['COMMON_NAME_INVALID', 'Its security certificate is for a different site.'],
  ['REVOKED', 'Its security certificate was canceled by whoever issued it.'],
]

/** Explains why a certificate was refused, given the browser's name for the error. */
export const certificateProblemOf = (error: string): string =>
  CERTIFICATE_PROBLEMS.find(([part]) => error.includes(part))?.[1] ?? 'Something is wrong with its security certificate.'

/** The browser's codes for certificate errors are all in this range. */
export const isCertificateError = (errorCode: number): boolean => errorCode <= -200 && errorCode > -300

import type { ProxySettings } from './proxy-settings.ts'

let variables: Readonly<Record<string, string>> = {}

/** The variables by which the programs that the app starts reach the network as the app itself does. */
export const networkVariables = (): Readonly<Record<string, string>> => variables

/** Each thread of the app has its own, so those that start programs are told. */
export const setNetworkVariables = (next: Readonly<Record<string, string>>): void => void (variables = next)

/** Whether a variable of the app's own environment names a proxy with a login, which no program may get. */
export const hasProxyLogin = (name: string, value: string): boolean => /_proxy$/i.test(name) && /^(?:[\w+.-]+:\/\/)?[^/]*@/.test(value)

/** Variables that name a file of trusted certificates. */
export const CERTIFICATE_VARIABLES = ['CURL_CA_BUNDLE', 'GIT_SSL_CAINFO', 'NODE_EXTRA_CA_CERTS', 'REQUESTS_CA_BUNDLE', 'SSL_CERT_FILE']

type Network = { certificatesFile?: string | undefined; proxies: ProxySettings }

export function variablesFor({ certificatesFile, proxies: { direct, ...proxies } }: Network): Record<string, string> {
  // Many programs, such as pip and Claude Code, refuse every request if they are given a SOCKS proxy.
  const [http, https] = [proxies.http, proxies.https].map((proxy) => (proxy?.startsWith('http') ? proxy : undefined))
  const trusted = certificatesFile ? CERTIFICATE_VARIABLES.map((name) => [name, certificatesFile]) : []
  if (!http && !https) return Object.fromEntries(trusted) as Record<string, string>
  // Programs know no other patterns than beginnings with a dot.
  const past = direct.filter((entry) => entry !== '<local>').map((entry) => entry.replace(/^\*\./, '.'))
  const noProxy = [...new Set(['localhost', '127.0.0.1', '::1', ...past])].join(',')
  const proxied = { ...(http && { http_proxy: http }), ...(https && { https_proxy: https }), no_proxy: noProxy }
  return {
    ...Object.fromEntries(trusted),
    // Some programs read only one spelling.
    ...Object.fromEntries(Object.entries(proxied).flatMap(([name, value]) => [name, name.toUpperCase()].map((each) => [each, value]))),
    // Otherwise Node.js ignores them.
    NODE_USE_ENV_PROXY: '1',
  }
}

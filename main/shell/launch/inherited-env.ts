import { hasProxyLogin, networkVariables } from '../../base/network/network-variables.ts'

/**
 * The variables that programs get from the app's own environment: language, time and network settings. All others are withheld, because
 * they can contain keys, or lead to the person's session bus, keyring, SSH agent and screen.
 */
const INHERITED = new Set([
  'HOME',
  'LANG',
  'LANGUAGE',
  'LOGNAME',
  'PATH',
  'SHELL',
  'TZ',
  'TZDIR',
  'USER',
  'ALL_PROXY',
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'NO_PROXY',
  'CURL_CA_BUNDLE',
  'NIX_SSL_CERT_FILE',
  'NODE_EXTRA_CA_CERTS',
  'REQUESTS_CA_BUNDLE',
  'SSL_CERT_DIR',
  'SSL_CERT_FILE',
])

/** Without these, programs on Windows can't start, or don't know where to write. */
const INHERITED_ON_WINDOWS = new Set([
  'ALLUSERSPROFILE',
  'APPDATA',
  'COMMONPROGRAMFILES',
  'COMMONPROGRAMFILES(X86)',
  'COMPUTERNAME',
  'COMSPEC',
  'HOMEDRIVE',
  'HOMEPATH',
  'LOCALAPPDATA',
  'NUMBER_OF_PROCESSORS',
  'OS',
  'PATHEXT',
  'PROCESSOR_ARCHITECTURE',
  'PROGRAMDATA',
  'PROGRAMFILES',
  'PROGRAMFILES(X86)',
  'PROGRAMW6432',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'TEMP',
  'TMP',
  'USERDOMAIN',
  'USERNAME',
  'USERPROFILE',
  'WINDIR',
])

export function inheritedEnv(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const isInherited = (name: string) => {
    const known = name.toUpperCase()
    return INHERITED.has(known) || known.startsWith('LC_') || (platform === 'win32' && INHERITED_ON_WINDOWS.has(known))
  }
  const inherited = Object.entries(environment).flatMap(([name, value]) =>
    value && isInherited(name) && !hasProxyLogin(name, value) ? [[name, value]] : [],
  )
  return { ...Object.fromEntries(inherited), ...networkVariables() }
}

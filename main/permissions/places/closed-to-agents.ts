import path from 'node:path'
import { entriesNow } from './host-paths.ts'
import { personsSettings } from './settings-with-logins.ts'

// What agents may not read or change unless the person allows it, by its names in a home folder. Those that a system doesn't have are simply
// missing.

type PerPlatform = { darwin: readonly string[]; linux: readonly string[]; win32: readonly string[] }

const inHome = (home: string, platform: NodeJS.Platform, everywhere: readonly string[], own: PerPlatform) => {
  const names = [...everywhere, ...own[platform === 'darwin' || platform === 'linux' ? platform : 'win32']]
  return names.map((name) => (platform === 'win32' ? path.win32 : path.posix).join(home, name))
}

/** Keys and tokens that programs use to sign in as the person. */
const SIGN_IN_PLACES = [
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.boto',
  '.bundle/config',
  '.cabal/config',
  '.cache/huggingface/stored_tokens',
  '.cache/huggingface/token',
  '.cargo/credentials',
  '.cargo/credentials.toml',
  '.claude.json',
  '.claude/.credentials.json',
  '.codex/auth.json',
  '.composer/auth.json',
  '.databrickscfg',
  '.dockercfg',
  '.dotnet/corefx',
  '.fly',
  '.kube',
  '.docker',
  '.config/gcloud',
  '.config/gh',
  '.config/git/credentials',
  '.config/rclone',
  '.gem/credentials',
  '.gemini/oauth_creds.json',
  '.git-credentials',
  '.gradle/gradle.properties',
  '.julia/servers',
  '.kaggle',
  '.m2/settings-security.xml',
  '.m2/settings.xml',
  '.my.cnf',
  '.mylogin.cnf',
  '.netrc',
  '.npmrc',
  '.oci',
  '.pgpass',
  '.pub-cache/credentials.json',
  '.pypirc',
  '.s3cfg',
  '.stack/upload',
  '.subversion/auth',
  '.terraform.d',
  '.terraformrc',
  '.vault-token',
  '.yarnrc.yml',
]
/** Histories of typed commands, which often contain passwords and keys. */
const SHELL_HISTORIES = [
  '.bash_history',
  '.bash_sessions',
  '.cache/deno/deno_history.txt',
  '.histfile',
  '.history',
  '.julia/logs/repl_history.jl',
  '.ksh_history',
  '.local/share/atuin',
  '.local/share/fish/fish_history',
  '.local/share/powershell/PSReadLine',
  '.mysql_history',
  '.node_repl_history',
  '.psql_history',
  '.python_history',
  '.sh_history',
  '.zhistory',
  '.zsh_history',
  '.zsh_sessions',
]
/** Kerberos tickets, with which the person signs in to a company's servers. There is one file for each login. */
function kerberosTickets(platform: NodeJS.Platform): string[] {
  if (platform === 'win32') return []
  return ['/tmp', `/run/user/${process.getuid?.()}`].flatMap((folder) =>
    entriesNow(folder).flatMap(({ name }) => (name.startsWith('krb5cc') ? path.posix.join(folder, name) : [])),
  )
}

export const signInPlaces = (home: string, platform: NodeJS.Platform) => [
  ...inHome(home, platform, [...SIGN_IN_PLACES, ...SHELL_HISTORIES], {
    darwin: [],
    linux: [],
    win32: ['AppData/Roaming/gcloud', 'AppData/Roaming/GitHub CLI'],
  }),
  ...kerberosTickets(platform),
  ...personsSettings(home).flatMap(({ at, holdsLogin }) => (holdsLogin ? at : [])),
]

/** The folders that these browsers use for their data, inside the system's folder for such data. */
const CHROMIUM_LIKE = [
  'BraveSoftware chromium google-chrome google-chrome-beta google-chrome-unstable microsoft-edge microsoft-edge-beta microsoft-edge-dev',
  'opera opera-beta opera-developer thorium vivaldi vivaldi-snapshot yandex-browser',
].flatMap((names) => names.split(' '))
const FIREFOX_LIKE = ['floorp', 'librewolf', 'mozilla', 'thunderbird', 'waterfox', 'zen']
const MAC_BROWSERS = [
  'Arc',
  'BraveSoftware',
  'Chromium',
  'com.operasoftware.Opera',
  'Firefox',
  'Floorp',
  'Google/Chrome',
  'Google/Chrome Beta',
  'Google/Chrome Canary',
  'Google/Chrome Dev',
  'librewolf',
  'Microsoft Edge',
  'Vivaldi',
  'Waterfox',
  'zen',
]

/**
 * Passwords kept by the system, browsers, mail programs and password managers. A browser's cache counts too: it holds pages from sites
 * where the person was signed in.
 */
const PASSWORD_PLACES: PerPlatform = {
  darwin: [
    'Library/Keychains',
    'Library/Cookies',
    'Library/Thunderbird',
    'Library/Group Containers/2BUA8C4S2C.com.1password',
    ...MAC_BROWSERS.flatMap((name) => [`Library/Application Support/${name}`, `Library/Caches/${name}`]),
  ],
  linux: [
    '.local/share/epiphany',
    '.local/share/keyrings',
    '.local/share/kwalletd',
    ...['1Password', 'Bitwarden', 'mozilla', ...CHROMIUM_LIKE].map((name) => `.config/${name}`),
    ...FIREFOX_LIKE.map((name) => `.${name}`),
    ...['epiphany', ...CHROMIUM_LIKE, ...FIREFOX_LIKE].map((name) => `.cache/${name}`),
    // Snap packages, which have a home folder of their own.
    ...['bitwarden', 'brave', 'chromium', 'firefox', 'keepassxc', 'opera', 'thunderbird'].map((name) => `snap/${name}`),
    ...[
      'app.zen_browser.zen',
      'com.bitwarden.desktop',
      'com.brave.Browser',
      'com.google.Chrome',
      'com.microsoft.Edge',
      'com.opera.Opera',
      'com.vivaldi.Vivaldi',
      'io.github.ungoogled_software.ungoogled_chromium',
      'io.gitlab.librewolf-community',
      'net.waterfox.waterfox',
      'one.ablaze.floorp',
      'org.chromium.Chromium',
      'org.gnome.Epiphany',
      'org.keepassxc.KeePassXC',
      'org.mozilla.Thunderbird',
      'org.mozilla.firefox',
    ].map((name) => `.var/app/${name}`),
  ],
  win32: [
    ...['Credentials', 'Protect', 'Vault'].map((name) => `AppData/Roaming/Microsoft/${name}`),
    ...['Floorp', 'librewolf', 'Mozilla', 'Opera Software', 'Thunderbird', 'Waterfox', 'zen'].map((name) => `AppData/Roaming/${name}`),
    ...['1Password', 'BraveSoftware', 'Floorp', 'librewolf', 'Microsoft/Credentials', 'Microsoft/Vault', 'Mozilla', 'Opera Software'].map(
      (name) => `AppData/Local/${name}`,
    ),
    ...['Chromium', 'Google/Chrome', 'Google/Chrome Beta', 'Google/Chrome Dev', 'Google/Chrome SxS', 'Microsoft/Edge', 'Vivaldi'].map(
      (name) => `AppData/Local/${name}/User Data`,
    ),
  ],
}

/** What programs keep in `~/.cache` of the person's own content. Everything else there stays open, because builds need it. */
const CACHED_CONTENT = [
  // The system's index of all texts.
  'localsearch recoll tracker tracker3',
  // Previews of documents and photos.
  'darktable digikam geeqie gnome-photos gthumb shotwell thumbnails',
  // Mail, messages and contacts.
  'aerc akonadi balsa claws-mail evolution folks geary kmail2 kontact Mailspring mutt neomutt telegram-desktop',
  // What was copied to the clipboard.
  'clipboard-indicator@tudmotu.com clipcat cliphist clipit clipman clipmenu clipse copyq diodon gpaste greenclip greenclip.history',
  'klipper pano@elhan.io parcellite xfce4/clipman',
  // What was written in IntelliJ, Android Studio and the like, with all earlier versions.
  'Google JetBrains',
  // Copies of files that are elsewhere.
  'deja-dup onedriver rclone',
].flatMap((names) => names.split(' '))

/** Only those that exist, since each rule takes time. */
function cachedContent(home: string, platform: NodeJS.Platform): string[] {
  if (platform !== 'linux') return []
  const caches = path.posix.join(home, '.cache')
  const there = new Set(entriesNow(caches).map(({ name }) => name))
  return CACHED_CONTENT.flatMap((name) => (there.has(name.split('/', 1)[0] ?? name) ? path.posix.join(caches, name) : []))
}

export const passwordPlaces = (home: string, platform: NodeJS.Platform) => [
  ...inHome(home, platform, ['.password-store'], PASSWORD_PLACES),
  ...cachedContent(home, platform),
]

/** Where Windows records what the person did: recent files, searches, the timeline. */
export const windowsActivityPlaces = (home: string) =>
  inHome(home, 'win32', [], {
    darwin: [],
    linux: [],
    win32: [
      'AppData/Roaming/Microsoft/Windows/Recent',
      'AppData/Roaming/Microsoft/Windows/PowerShell/PSReadLine',
      'AppData/Local/ConnectedDevicesPlatform',
      'AppData/Local/Microsoft/Windows/History',
      'AppData/Local/Microsoft/Windows/WebCache',
      'AppData/Local/CoreAIPlatform.00',
    ],
  })

/** Files that run whenever the person logs in or opens a terminal. */
const STARTUP_PLACES: PerPlatform = {
  darwin: ['Library/LaunchAgents'],
  linux: [
    '.config/autostart',
    '.config/autostart-scripts',
    '.config/environment.d',
    '.config/plasma-workspace/env',
    '.config/systemd/user',
    '.local/share/systemd/user',
    '.pam_environment',
    '.xinitrc',
    '.xprofile',
    '.xsession',
    '.xsessionrc',
  ],
  win32: ['AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup'],
}
/** PowerShell looks for them in the folder for documents, wherever that is. */
const POWERSHELL_PROFILES = ['PowerShell', 'WindowsPowerShell'].flatMap((folder) => [
  `${folder}/Microsoft.PowerShell_profile.ps1`,
  `${folder}/profile.ps1`,
])
const SHELL_PROFILES = [
  '.bash_aliases',
  '.bash_login',
  '.bash_logout',
  '.bash_profile',
  '.bashrc',
  '.bashrc.d',
  '.config/fish/conf.d',
  '.config/fish/config.fish',
  '.cshrc',
  '.kshrc',
  '.login',
  '.profile',
  '.tcshrc',
  '.zlogin',
  '.zlogout',
  '.zprofile',
  '.zshenv',
  '.zshrc',
]
/** `documents` lists the folders that are or were for documents. */
export const startupPaths = (home: string, platform: NodeJS.Platform, documents: readonly string[]) => [
  ...inHome(home, platform, SHELL_PROFILES, STARTUP_PLACES),
  ...(platform === 'win32' ? documents.flatMap((folder) => POWERSHELL_PROFILES.map((name) => path.win32.join(folder, name))) : []),
]

/** Folders that contain a folder for each app. A card asks for one app's folder, never for these. */
const APP_FOLDER_PARENTS: PerPlatform = {
  darwin: [
    'Library',
    ...['Application Support', 'Caches', 'Containers', 'Group Containers', 'Preferences'].map((name) => `Library/${name}`),
  ],
  linux: ['.config', '.local', '.local/share', '.cache'],
  win32: ['AppData', 'AppData/Local', 'AppData/LocalLow', 'AppData/Roaming', 'AppData/Local/Packages', 'AppData/Local/Programs'],
}
export const appFolderParents = (home: string, platform: NodeJS.Platform = process.platform) =>
  inHome(home, platform, [], APP_FOLDER_PARENTS)

/** Folders that macOS opens to no other app, without ever asking the person. */
const MACOS_PRIVATE = [
  'Mail',
  'Messages',
  'Safari',
  'HomeKit',
  'Suggestions',
  'PersonalizationPortrait',
  'Application Support/com.apple.TCC',
]
export const macosPrivatePlaces = (home: string) => MACOS_PRIVATE.map((name) => path.posix.join(home, 'Library', name))

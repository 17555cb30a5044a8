import { readdirSync } from 'node:fs'
import path from 'node:path'

// Names below a home folder. What a system does not have is simply not there.

type PerPlatform = { darwin: readonly string[]; linux: readonly string[]; win32: readonly string[] }

const inHome = (home: string, platform: NodeJS.Platform, everywhere: readonly string[], own: PerPlatform) => {
  const names = [...everywhere, ...own[platform === 'darwin' || platform === 'linux' ? platform : 'win32']]
  return names.map((name) => (platform === 'win32' ? path.win32 : path.posix).join(home, name))
}

/** Keys and tokens with which programs sign in for the person. */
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
/** Command lines that the person typed: many a password and key stands in them. */
const SHELL_HISTORIES = [
  '.bash_history',
  '.bash_sessions',
  '.histfile',
  '.history',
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
/** Tickets by which the person signs in to a company's servers, one file for each log-in. */
function kerberosTickets(platform: NodeJS.Platform): string[] {
  if (platform === 'win32') return []
  return ['/tmp', `/run/user/${process.getuid?.()}`].flatMap((folder) => {
    try {
      return readdirSync(folder).flatMap((name) => (name.startsWith('krb5cc') ? path.posix.join(folder, name) : []))
    } catch {
      // This system has no such folder.
      return []
    }
  })
}

export const signInPlaces = (home: string, platform: NodeJS.Platform) => [
  ...inHome(home, platform, [...SIGN_IN_PLACES, ...SHELL_HISTORIES], {
    darwin: [],
    linux: [],
    win32: ['AppData/Roaming/gcloud', 'AppData/Roaming/GitHub CLI'],
  }),
  ...kerberosTickets(platform),
]

/** By the folder that each names for itself, below the one that systems have for such folders. */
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
 * Password stores of the system, of browsers, of mail and of password managers. A browser's cache holds the pages that
 * it showed to the person who was signed in.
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
    // Programs that the system packs with a home folder of their own.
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
export const passwordPlaces = (home: string, platform: NodeJS.Platform) => inHome(home, platform, ['.password-store'], PASSWORD_PLACES)

/** Where Windows keeps what the person did: recent files, searches, the timeline. */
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

/** What runs every time the person logs in or opens a terminal. */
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
  win32: [
    'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup',
    'Documents/PowerShell/Microsoft.PowerShell_profile.ps1',
    'Documents/PowerShell/profile.ps1',
    'Documents/WindowsPowerShell/Microsoft.PowerShell_profile.ps1',
    'Documents/WindowsPowerShell/profile.ps1',
  ],
}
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
export const startupPaths = (home: string, platform: NodeJS.Platform) => inHome(home, platform, SHELL_PROFILES, STARTUP_PLACES)

/** Folders that hold a folder for each app: a card names one app's folder, not these. */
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

/** What macOS shows to no other app, and never asks the person about. */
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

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
  '.cache/huggingface/stored_tokens',
  '.cache/huggingface/token',
  '.cargo/credentials',
  '.cargo/credentials.toml',
  '.claude/.credentials.json',
  '.codex/auth.json',
  '.kube',
  '.docker',
  '.config/gcloud',
  '.config/gh',
  '.config/git/credentials',
  '.config/rclone',
  '.gem/credentials',
  '.gemini/oauth_creds.json',
  '.git-credentials',
  '.my.cnf',
  '.mylogin.cnf',
  '.netrc',
  '.npmrc',
  '.oci',
  '.pgpass',
  '.pypirc',
  '.s3cfg',
  '.subversion/auth',
  '.terraform.d',
  '.vault-token',
]
export const signInPlaces = (home: string, platform: NodeJS.Platform) =>
  inHome(home, platform, SIGN_IN_PLACES, { darwin: [], linux: [], win32: ['AppData/Roaming/gcloud', 'AppData/Roaming/GitHub CLI'] })

/**
 * Password stores of the system, of browsers, of mail and of password managers. A browser's cache holds the pages that
 * it showed to the person who was signed in.
 */
const PASSWORD_PLACES: PerPlatform = {
  darwin: [
    'Library/Keychains',
    'Library/Cookies',
    'Library/Application Support/Google/Chrome',
    'Library/Application Support/Chromium',
    'Library/Application Support/Firefox',
    'Library/Application Support/Vivaldi',
    'Library/Caches/Google/Chrome',
    'Library/Caches/Firefox',
    'Library/Thunderbird',
    'Library/Application Support/Microsoft Edge',
    'Library/Application Support/BraveSoftware',
    'Library/Application Support/Arc',
    'Library/Group Containers/2BUA8C4S2C.com.1password',
  ],
  linux: [
    '.local/share/keyrings',
    '.local/share/kwalletd',
    '.mozilla',
    '.thunderbird',
    '.config/google-chrome',
    '.config/chromium',
    '.config/microsoft-edge',
    '.config/BraveSoftware',
    '.config/vivaldi',
    '.config/1Password',
    '.config/Bitwarden',
    ...['google-chrome', 'chromium', 'microsoft-edge', 'BraveSoftware', 'vivaldi', 'mozilla', 'thunderbird'].map(
      (name) => `.cache/${name}`,
    ),
    // Programs that the system packs with a home folder of their own.
    ...['firefox', 'chromium', 'brave', 'thunderbird', 'bitwarden', 'keepassxc'].map((name) => `snap/${name}`),
    ...[
      'com.bitwarden.desktop',
      'com.brave.Browser',
      'com.google.Chrome',
      'com.microsoft.Edge',
      'com.vivaldi.Vivaldi',
      'org.chromium.Chromium',
      'org.keepassxc.KeePassXC',
      'org.mozilla.Thunderbird',
      'org.mozilla.firefox',
    ].map((name) => `.var/app/${name}`),
  ],
  win32: [
    'AppData/Roaming/Microsoft/Credentials',
    'AppData/Roaming/Microsoft/Protect',
    'AppData/Roaming/Microsoft/Vault',
    'AppData/Local/Microsoft/Credentials',
    'AppData/Local/Microsoft/Vault',
    'AppData/Local/Google/Chrome/User Data',
    'AppData/Local/Chromium/User Data',
    'AppData/Local/Mozilla',
    'AppData/Local/Vivaldi/User Data',
    'AppData/Local/Microsoft/Edge/User Data',
    'AppData/Local/BraveSoftware',
    'AppData/Local/1Password',
    'AppData/Roaming/Mozilla',
    'AppData/Roaming/Thunderbird',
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

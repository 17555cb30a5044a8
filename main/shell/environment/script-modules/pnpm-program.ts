/**
 * The `pnpm` of the agent's programs, such as a Makefile. It passes everything on to the next `pnpm` on the PATH, except for installs in a
 * project whose packages come from another store, such as the person's. pnpm would delete all of them first. The shell's own `pnpm` command
 * can install there.
 */
export const PNPM_PROGRAM = `#!/bin/bash
own=\${0%/*} folders=:$PATH:
folders=\${folders//":$own:"/:}
pnpm=$(PATH=$folders; type -P pnpm)
if [[ -z $pnpm || $pnpm -ef $0 ]]; then
  echo "pnpm: command not found" >&2
  exit 127
fi

folder=$PWD subcommand=
for ((at = 1; at <= $#; at++)); do
  case \${!at} in
    -C | --dir | --prefix) ((at++)); folder=$(cd -- "\${!at}" 2> /dev/null && pwd) ;;
    --dir=* | --prefix=*) folder=\${!at}; folder=$(cd -- "\${folder#*=}" 2> /dev/null && pwd) ;;
    -F | --filter | --filter-prod | --loglevel | --reporter) ((at++)) ;;
    -*) ;;
    *) subcommand=\${!at}; break ;;
  esac
done
installs=' (install|i|install-test|it|ci|clean-install|dedupe|prune) '
if [[ -n $pnpm_config_store_dir && " $subcommand " =~ $installs ]]; then
  while [[ $folder == /?* && ! -e $folder/package.json ]]; do folder=\${folder%/*}; done
  project=$folder
  while [[ $folder == /?* ]]; do
    record=$folder/node_modules/.modules.yaml
    if [[ -f $record && ($folder == "$project" || -e $folder/pnpm-workspace.yaml) ]]; then
      store=$(grep -m 1 -E '^ {0,2}"?storeDir"?:' "$record")
      if [[ -n $store && $store != *"$pnpm_config_store_dir"* ]]; then
        echo "pnpm: the packages of $folder would all be deleted first, because they were installed by someone else. Run \\\`pnpm $subcommand\\\` as a command of its own, not from another program." >&2
        exit 1
      fi
      break
    fi
    folder=\${folder%/*}
  done
fi
exec "$pnpm" "$@"
`

#!/usr/bin/env python3
"""Answers the command lines of uv that the app uses, over the computer's own Python and without the network.

A file `release` in the install folder says which release of every package is the newest; `broken` ones do not load.
"""
import compileall
import os
import re
import shutil
import subprocess
import sys
import sysconfig

INSTALLED = os.environ["UV_PYTHON_INSTALL_DIR"]
MODULES = {"beautifulsoup4": "bs4", "pillow": "PIL", "python-docx": "docx", "python-pptx": "pptx"}
SUBMODULES = ["etree", "Image", "pyplot"]


def fail(message):
    print("error: " + message, file=sys.stderr)
    sys.exit(2)


def interpreter(version):
    file = os.path.join(INSTALLED, "cpython-" + version + ".0-fixture", "bin", "python3")
    if not os.path.exists(file):
        fail("No interpreter found for Python " + version + " in managed installations")
    return file


def after(option):
    return args[args.index(option) + 1]


def write(file, text):
    os.makedirs(os.path.dirname(file), exist_ok=True)
    with open(file, "a") as opened:
        opened.write(text)


args = sys.argv[1:]
write(os.path.join(os.environ["UV_CACHE_DIR"], "runs"), " ".join(args) + "\n")

if args[:2] == ["python", "install"]:
    if os.path.exists(os.path.join(INSTALLED, "offline")):
        fail("Failed to download")
    home = os.path.join(INSTALLED, "cpython-" + args[-1] + ".0-fixture")
    if not os.path.exists(home):
        # A copy beside its own library doesn't find the packages that are installed for the computer's Python.
        library = sysconfig.get_path("stdlib")
        os.makedirs(os.path.join(home, "lib"))
        os.symlink(library, os.path.join(home, "lib", os.path.basename(library)))
        os.makedirs(os.path.join(home, "bin"))
        shutil.copy(os.path.realpath(sys.executable), os.path.join(home, "bin", "python3"))
        os.symlink("python3", os.path.join(home, "bin", "python"))
elif args[:2] == ["python", "find"]:
    print(interpreter(args[-1]))
elif args[0] == "venv":
    python = interpreter(after("--python"))
    if "--clear" in args:
        shutil.rmtree(args[-1], ignore_errors=True)
    subprocess.run([python, "-m", "venv", "--without-pip", args[-1]], check=True)
    libraries = os.path.join(args[-1], "lib")
    if not os.path.exists(os.path.join(libraries, "python" + after("--python"))):
        os.symlink(os.listdir(libraries)[0], os.path.join(libraries, "python" + after("--python")))
elif args[:2] == ["pip", "compile"]:
    release = "1"
    if os.path.exists(os.path.join(INSTALLED, "release")):
        with open(os.path.join(INSTALLED, "release")) as opened:
            release = opened.read()
    for line in sys.stdin:
        print(line.strip() + "==" + release)
elif args == ["--version"]:
    print("uv fixture")
elif args[0] == "export":
    with open(os.path.join(after("--project"), "uv.lock")) as opened:
        lock = opened.read()
    if re.findall('^exclude-newer = "(.+)"\n', lock) != [os.environ[name] for name in ["UV_EXCLUDE_NEWER"] if name in os.environ]:
        fail("The lockfile needs to be updated, but `--locked` was provided.")
    print("# exported\n" + re.sub("^exclude-newer.*", "", lock))
elif "--require-hashes" in args:
    find = "import sysconfig; print(sysconfig.get_path('purelib'))"
    packages = subprocess.run([after("--python"), "-c", find], check=True, capture_output=True, text=True).stdout.strip()
    for line in sys.stdin:
        if "==" in line:
            name, release = line.split()[0].split("==")
            if name == "gone":
                fail("No solution found")
            write(os.path.join(packages, name + ".py"), "release = " + repr(release))
elif args[0] == "run":
    os.execvp("python", ["python", *args[args.index("--project") + 2 :]])
elif args[:2] == ["pip", "install"] and "--target" not in args:
    print("Installed into " + os.environ["VIRTUAL_ENV"])
elif args[:2] == ["pip", "install"]:
    for line in sys.stdin:
        name, release = line.strip().split("==")
        text = "raise ImportError('broken')" if release == "broken" else "release = " + repr(release)
        for module in ["__init__", *SUBMODULES]:
            write(os.path.join(after("--target"), MODULES.get(name, name), module + ".py"), text)
    compileall.compile_dir(after("--target"), quiet=2)
else:
    fail("unrecognized subcommand " + repr(args))

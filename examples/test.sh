#!/usr/bin/env bash
# Runs the examples as a user would, mistakes included. ctest knows it as "examples".
# usage: examples/test.sh FOLDER_OF_THE_PROGRAMS
set -uo pipefail
PATH=$(realpath "$1"):$PATH
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder" || exit
failures=0

# expect STATUS PATTERN COMMAND...: the command ends with that status, and says something that matches.
expect() {
    local said status
    said=$("${@:3}" 2>&1)
    status=$?
    [ "$status" = "$1" ] && grep -qE -- "$2" <<<"$said" && return
    printf '%s\n  wanted status %s and "%s", got %s and:\n%s\n' "${*:3}" "$1" "$2" "$status" "$said"
    failures=$((failures + 1))
}

# A closed surface with one hole through it has twice as many triangles as vertices.
expect 0 '^12000 points' make_cloud knot.pts 12000
expect 0 '^12000 points became (24000|239[0-9]{2}) triangles in [0-9.]+ seconds' mesh_cloud knot.pts knot.ply
expect 0 '^150000 points' make_cloud large.pts 150000
expect 0 'became (300000|2999[0-9]{2}) triangles' mesh_cloud large.pts large.stl # in parallel
expect 0 '^Meshing \.{50}$' mesh_cloud knot.ply knot.STL
expect 0 'became [0-9]{4} triangles' mesh_cloud knot.STL coarse.msd 0.3
expect 0 'became [0-9]{4} triangles' mesh_cloud knot.pts coarse.stl 1000
expect 0 'triangles in .*coarse.obj' mesh_cloud knot.pts coarse.obj 1000
expect 0 '^[0-9]{4}$' grep -c '^f ' coarse.obj
expect 0 'triangles in .*coarse.glb' mesh_cloud knot.pts coarse.glb 1000
expect 0 '^glTF$' head -c 4 coarse.glb
awk 'BEGIN { for (i = 0; i < 4900; i++) print i % 70 + rand(), int(i / 70) + rand(), 2 * rand() }' >noisy.xyz
expect 0 'too noisy' mesh_cloud noisy.xyz smooth.stl 0.2
expect 0 '^Points beyond the deviation: [0-9]{3}' mesh_cloud noisy.xyz smooth.stl 0.2
expect 0 'all within 0\.[0-3]' mesh_cloud knot.pts coarse.stl 0.3
awk 'BEGIN { print 0, 0, 0; for (i = 0; i < 900; i++) print 2600000 + i % 30, 5400000 + int(i / 30), 400 }' >stray.xyz
expect 0 '^901 points became 1682 triangles' mesh_cloud stray.xyz stray.ply

awk 'BEGIN { print "ncols 20\nnrows 20\nxllcorner 0\nyllcorner 0\ncellsize 1"
             for (i = 0; i < 400; i++) printf "%f%s", sin(i % 20 / 5), i % 20 == 19 ? "\n" : " " }' >raster.asc
expect 0 '^400 points became 7[0-9]{2} triangles' mesh_cloud raster.asc raster.stl
awk 'BEGIN { for (i = 0; i < 400; i++) print i % 20, int(i / 20), sin(i % 20 / 5) }' >columns.asc
expect 0 '^400 points became 7[0-9]{2} triangles' mesh_cloud columns.asc columns.stl
awk 'BEGIN { print "TEXT/OUTFIL" } { print "/", $0, 0, 0, 1 }' columns.asc >probed.dmo
expect 0 '^400 points became 7[0-9]{2} triangles' mesh_cloud probed.dmo probed.stl

head -c 5000 knot.pts >cut.pts
head -c 5000 knot.ply >cut.ply
head -c 5000 knot.STL >cut.stl
echo 'no numbers' | tee words.xyz words.npy words.ac >words.nsd
echo '1 2 3' | tee one.xyz >one.jpg
make_cloud few.pts 2000 >/dev/null
expect 2 '^usage' mesh_cloud knot.pts
expect 1 'there is no file missing.xyz' mesh_cloud missing.xyz out.stl
expect 1 'one.jpg is no known kind of cloud' mesh_cloud one.jpg out.stl
expect 1 'out.jpg is no known kind of mesh' mesh_cloud knot.pts out.jpg
expect 1 'must be a length' mesh_cloud knot.pts out.stl 1mm
expect 1 'cut.pts is damaged' mesh_cloud cut.pts out.stl
expect 1 'cut.ply is damaged' mesh_cloud cut.ply out.stl
expect 1 'cut.stl is damaged' mesh_cloud cut.stl out.stl
expect 1 'mesh_cloud: .*words.xyz' mesh_cloud words.xyz out.stl
expect 1 'mesh_cloud: .*words.nsd' mesh_cloud words.nsd out.stl
expect 1 'words.npy is damaged' mesh_cloud words.npy out.stl
expect 1 'words.ac is damaged' mesh_cloud words.ac out.stl
expect 1 'too few points' mesh_cloud one.xyz out.stl
expect 1 'mesh_cloud: .*missing/out.stl' mesh_cloud few.pts missing/out.stl
expect 2 'out.stl' ls out.stl # no failure has left a mesh

[ $failures = 0 ]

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

# keep COMMAND...: what it says goes into the file "said" too, for further questions.
keep() { "$@" 2>&1 | tee said; }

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
awk 'BEGIN { srand(1); for (i = 0; i < 4900; i++) print i % 70 + rand(), int(i / 70) + rand(), 2 * rand() }' >noisy.xyz
expect 0 'The scan is noisy, by 0\.5' mesh_cloud noisy.xyz smooth.stl
expect 0 'all within 1\.[0-3]' mesh_cloud noisy.xyz smooth.stl 0.2
expect 0 '^Points beyond the deviation: [0-9]{3}' mesh_cloud noisy.xyz smooth.stl 0.2
expect 0 'all within 0\.[0-3]' mesh_cloud knot.pts coarse.stl 0.3
awk 'BEGIN { print 0, 0, 0; for (i = 0; i < 900; i++) print 2600000 + i % 30, 5400000 + int(i / 30), 400 }' >stray.xyz
expect 0 '^901 points became 1682 triangles' mesh_cloud stray.xyz stray.ply
head -n 301 stray.xyz >few.xyz
expect 0 '^Strays taken away: 1' mesh_cloud few.xyz few.ply
awk 'function wall(d, low, high) { return d > 0 ? high / d : low / d }
     function least(a, b) { return a < b ? a : b }
     BEGIN { for (a = 0.01; a < 6.28; a += 0.021) for (e = -0.99; e < 1.6; e += 0.02) {
                 x = cos(a) * cos(e); y = sin(a) * cos(e); z = sin(e)
                 t = least(wall(z, -1.5, 3), least(wall(x, -12, 18), wall(y, -4, 5)))
                 print t * x, t * y, t * z }
             for (i = 0; i < 20; i++) print i - 8, 1, 0.5 }' >hall.xyz
expect 0 '^Strays taken away: 20$' mesh_cloud hall.xyz hall.stl # of the far walls, nothing
awk 'function grid(low, high, step) {
         for (x = low; x <= high; x += step) for (y = low; y <= high; y += step)
             if (step < 1 || x < 20 || x > 40 || y < 20 || y > 40) print x / 1000, y / 1000, 0 }
     BEGIN { grid(0, 60, 1); grid(20, 40, 0.125) }' >detail.xyz
expect 0 '^Strays taken away: [0-9]$' mesh_cloud detail.xyz detail.stl # though all around it lies apart

awk 'BEGIN { print "ncols 20\nnrows 20\nxllcorner 0\nyllcorner 0\ncellsize 1"
             for (i = 0; i < 400; i++) printf "%f%s", sin(i % 20 / 5), i % 20 == 19 ? "\n" : " " }' >raster.asc
expect 0 '^400 points became 7[0-9]{2} triangles' mesh_cloud raster.asc raster.stl
awk 'BEGIN { for (i = 0; i < 400; i++) print i % 20, int(i / 20), sin(i % 20 / 5) }' >columns.asc
expect 0 '^400 points became 7[0-9]{2} triangles' mesh_cloud columns.asc columns.stl
awk 'BEGIN { print 400; for (i = 0; i < 400; i++) print i % 20, int(i / 20), sin(i % 20 / 5), i, 200, 90, 30 }' >lit.pts
expect 0 '^Colouring' mesh_cloud lit.pts lit.ply # intensities stand beside the colours
expect 0 '^property uchar red' grep -a '^property' lit.ply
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
expect 1 'words.xyz is damaged' mesh_cloud words.xyz out.stl
expect 1 'words.nsd is damaged' mesh_cloud words.nsd out.stl
expect 1 'words.npy is damaged' mesh_cloud words.npy out.stl
expect 1 'words.ac is damaged' mesh_cloud words.ac out.stl
expect 1 'too few points' mesh_cloud one.xyz out.stl
expect 1 'missing/out.stl can.t be written' mesh_cloud missing.xyz missing/out.stl # told before the work begins

# The samples' truth is told in Samples.h. The motion and the dent are found again:
expect 0 "" keep inspect_part
expect 0 'turned by (39\.99|40\.0[01]) degrees, and shifted by (29\.99|30\.00). -(19\.99|20\.00). (49\.99|50\.00)' cat said
expect 0 'lowest +-0\.5[0-6]. at (39|40)\.[0-9]+ -1[12]\.' cat said
expect 0 '^Registering \.{50}$' cat said
expect 1 '' grep 'poor fit' said
expect 0 '^[0-9]{3} deep blue, 0 elsewhere$' awk '
    NR > 1 && $5 < 100 && $7 == 255 { blue++; far += ($1 - 40) ^ 2 + ($2 + 12) ^ 2 > 50 }
    END { print blue, "deep blue,", far, "elsewhere" }' panel_inspected.pts
awk 'NR > 1 && $1 < 0 && NR % 10 == 0 { print $1 + 0.5, $2, $3 + 0.3, $5, $6, $7 }' panel_inspected.pts >piece.xyz
expect 0 'shifted by 0\.(49|50). -?0\.0.. 0\.(29|30)' inspect_part piece.xyz panel.stl piece.nsd # where it lies
awk 'NR > 1 { print $1, $2, $3 } NR % 5 == 0 { print 2 * $1, 2 * $2, -8 }' panel_inspected.pts >on_table.xyz
expect 0 '^That is a poor fit\. Cut off' inspect_part on_table.xyz panel.stl on_table.pts
expect 2 '^usage' inspect_part piece.xyz panel.stl
expect 1 'there is no file missing.stl' inspect_part piece.xyz missing.stl out.pts
expect 1 'cut.pts is damaged' inspect_part cut.pts panel.stl out.pts
expect 1 'cut.ply is damaged' inspect_part piece.xyz cut.ply out.pts
expect 1 'piece.xyz is no known kind of mesh' inspect_part piece.xyz piece.xyz out.pts
expect 1 'out.stl is no known kind of cloud' inspect_part piece.xyz panel.stl out.stl
expect 1 'too few points' inspect_part one.xyz panel.stl out.pts
expect 1 "doesn't fit the model" inspect_part few.pts raster.stl out.pts

expect 0 "" keep repair_mesh
for defect in 'open edges' 'non-manifold edges' 'misoriented edges' 'repeated triangles' 'crossing pairs'; do
    expect 0 "^  $defect +[1-9][0-9]* +0$" cat said
done
expect 0 '^The mesh is manifold and closed\.$' cat said
expect 0 'became 5000, with (8[5-9]|9[0-2])\.. % of the area' cat said # ring and stone have lost what lay inside
expect 0 '^  open edges +0 +0$' repair_mesh ring_repaired.stl ring.glb 600
for files in 'ring.glb ring.obj' 'ring.obj ring.msd' 'ring.msd ring.ply' 'ring.ply again.stl'; do
    expect 0 '^600 triangles became 600, with 100\.0 %' repair_mesh $files
done
expect 0 'What remains: 76 open edges\.$' repair_mesh raster.stl sheet.stl # an outline is no hole
printf '%s\n' 'v 0 0 0' 'v 0 0 1e-2' 'v 1e-2 0 0' 'v 0 1e-2 0' 'v -1e-2 0 0' 'v 0 -1e-2 0' \
    'f 1 3 2' 'f 1 2 4' 'f 1 4 3' 'f 2 3 4' 'f 1 5 2' 'f 1 2 6' 'f 1 6 5' 'f 2 5 6' >wedges.obj
expect 0 '^What remains: 1 non-manifold edges\.$' repair_mesh wedges.obj wedges.stl # where they touch
printf '%s\n' 'v 0 0 0' 'v 1 0 0' 'v 0 1 0' 'v 0 0 1' 'v 0 0 -1' 'f 1 2 4' 'f 2 3 4' 'f 3 1 4' 'f 1 3 2' \
    'f 2 1 5' 'f 3 2 5' 'f 1 3 5' 'f 1 2 3' >joined.obj
expect 0 '^The mesh is manifold and closed\.$' repair_mesh joined.obj joined.stl # two solids, face to face
awk 'BEGIN { for (i = 0; i < 8; i++) print "v", i % 2 * 4, int(i / 2) % 2 * 4, int(i / 4) * 4
             for (i = 0; i < 8; i++) print "v", 1 + i % 2 * 2, 1 + int(i / 2) % 2 * 2, 1 + int(i / 4) * 2
             print "v 2 2 4\nf 1 3 4\nf 5 6 17\nf 6 8 17\nf 8 7 17\nf 7 5 17\nf 1 2 6 5\nf 2 4 8 6\nf 4 3 7 8\nf 3 1 5 7"
             print "f 9 10 12 11\nf 13 15 16 14\nf 9 13 14 10\nf 10 14 16 12\nf 12 16 15 11\nf 11 15 13 9" }' >cavity.obj
expect 0 '^The mesh is manifold and closed\.$' repair_mesh cavity.obj hollow.obj # whose corners lie below edges
expect 0 '^336 sixths$' awk '
    $1 == "v" { n++; x[n] = $2; y[n] = $3; z[n] = $4 }
    $1 == "f" { a = $2 + 0; b = $3 + 0; c = $4 + 0
                volume += x[a] * (y[b] * z[c] - z[b] * y[c]) + y[a] * (z[b] * x[c] - x[b] * z[c])
                volume += z[a] * (x[b] * y[c] - y[b] * x[c]) }
    END { printf "%.0f sixths\n", volume }' hollow.obj
printf '%s\n' 'v 0 0 0' 'v 4 0 0' 'v 0 4 0' 'v 0 0 4' 'f 1 2 3' 'f 1 4 2' 'f 2 4 3' 'f 1 3 4' >tent.obj
expect 0 '^The mesh faces inwards' repair_mesh tent.obj tent.stl
printf '%s\n' 'v 5 0 0' 'v 5.01 0 0' 'v 5 0.01 0' 'f 5 6 7' 'f 5 7 6' >>tent.obj # a triangle and its back
expect 0 'left out, as they would stay open: 1$' keep repair_mesh tent.obj whole.obj
expect 0 '^The mesh is manifold and closed\.$' cat said
expect 0 '^4$' grep -c '^v ' whole.obj
printf 'solid\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop\nendfacet\nfacet normal' >ends.stl
echo 'no numbers' | tee words.glb words.gltf words.msd >words.obj
for file in cut.stl ends.stl words.{glb,gltf,msd,obj}; do expect 1 "repair_mesh: .*$file" repair_mesh $file out.stl; done
sed -i '$d' ends.stl # some writers leave the last line out
expect 0 '^1 triangles became 1,' repair_mesh ends.stl ends.ply
expect 2 '^usage' repair_mesh ring.ply
expect 1 'there is no file missing.stl' repair_mesh missing.stl out.stl
expect 1 'one.jpg is no known kind of mesh' repair_mesh one.jpg out.stl
expect 1 'must be 1 or more' repair_mesh ring.ply out.stl -5
expect 1 'missing/out.stl can.t be written' repair_mesh ring.ply missing/out.stl

# Neither a roof nor a crown nor an echo is left in the terrain.
expect 0 "" keep extract_ground
expect 0 '40 are strays' cat said
expect 0 'heights from 97\.[0-2]. to 119\.[01]' cat said
expect 0 '^[0-9]{4,} points, 0 off$' awk '
    function bell(x, y, radius) { return exp(-(x * x + y * y) / radius ^ 2) }
    NF == 3 { z = 100 + 0.02 * $1 + 18 * bell($1 - 55, $2 - 100, 42) + 11 * bell($1 - 155, $2 - 110, 30)
              z -= 3 * bell(0, $2 - 25 - 12 * sin($1 / 25), 12)
              points++; off += (z - $3) ^ 2 > 0.5 ^ 2 }
    END { print points, "points,", off, "off" }' hills_ground_contours.asc
expect 0 '^0 contour lines' extract_ground stray.xyz level.ply
awk 'BEGIN { srand(1); for (i = 0; i < 50000; i++) { x = 5000 * rand(); y = 20 * rand()
             print 0.8 * x - 0.6 * y, 0.6 * x + 0.8 * y, 100 + sin(x / 9) - (i % 200 ? 0 : 15) } }' >road.xyz
expect 0 '250 are strays' keep extract_ground road.xyz road.ply # long, and aslant
expect 0 'heights from 99\.0. to 101\.00' cat said
awk 'BEGIN { srand(1); for (i = 0; i < 30000; i++)
             print 140 * rand(), 140 * rand(), 100 + (i % 20 ? 6 + 14 * rand() : 0) }' >wood.xyz
expect 0 'heights from 100\.00 to 100\.00' extract_ground wood.xyz wood.ply # few pulses reach the ground
expect 2 '^usage' extract_ground hills.pts
expect 1 'there is no file missing.pts' extract_ground missing.pts out.stl
expect 1 'cut.pts is damaged' extract_ground cut.pts out.stl
expect 1 'one.jpg is no known kind of cloud' extract_ground one.jpg out.stl
expect 1 'out.jpg is no known kind of mesh' extract_ground hills.pts out.jpg
expect 1 'too few points' extract_ground one.xyz out.stl
expect 1 'between 0 and 90 degrees' extract_ground hills.pts out.stl steep
expect 2 'out\.' ls out.* # no failure has left a result

[ $failures = 0 ]

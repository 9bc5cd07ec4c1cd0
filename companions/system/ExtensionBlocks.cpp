// extension-blocks PICTURE [FOLDER]: lists the data blocks behind a picture and writes them into the folder.

#include <pictral/companion/quillextfile.h>

#include <algorithm>
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>

namespace {

struct Extraction {
    const char* folder;
    bool failed = false;
};

bool show(const char* tag, const char* key, const void* data, uint32_t size, void* context) {
    auto& extraction = *static_cast<Extraction*>(context);
    std::cout << tag << ' ' << key << ' ' << size << '\n';
    if (!extraction.folder) return true;
    std::string name = std::string(tag) + "." + key;
    std::replace(name.begin(), name.end(), '/', '_');
    std::ofstream out(std::string(extraction.folder) + "/" + name, std::ios::binary);
    out.write(static_cast<const char*>(data), size).flush();
    if (!out) {
        std::cerr << name << " cannot be written\n";
        extraction.failed = true;
    }
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2 && argc != 3) {
        std::cerr << "usage: extension-blocks PICTURE [FOLDER]\n";
        return 2;
    }
    std::ifstream in(argv[1], std::ios::binary);
    std::string picture{std::istreambuf_iterator<char>(in), {}};
    const auto size = static_cast<int32_t>(picture.size());
    QuillExtFile* file = quillExtCreate();
    quillExtSetFindMore(file, true);
    if (!in || quillExtSetSource(file, reinterpret_cast<unsigned char*>(picture.data()), size, size) != 0) {
        std::cerr << argv[1] << " cannot be read\n";
        quillExtDestroy(file);
        return 1;
    }
    Extraction extraction{argv[2]};
    quillExtForEach(file, show, &extraction);
    quillExtDestroy(file);
    return extraction.failed ? 1 : 0;
}

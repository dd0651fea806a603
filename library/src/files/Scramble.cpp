#include "files/Scramble.h"

#include <istream>
#include <memory>
#include <ostream>

namespace QvPersistance {

void Scramble(std::istream& input, std::ostream& output, char const* key, unsigned long keyLength, unsigned long start)
{
    constexpr std::streamsize kBlockSize = 65536;
    auto const block = std::make_unique<char[]>(kBlockSize);
    unsigned long index = start;
    while (input.good()) {
        input.read(block.get(), kBlockSize);
        std::streamsize const count = input.gcount();
        for (std::streamsize position = 0; position < count; ++position) {
            block[position] ^= key[index++ % keyLength];
        }
        output.write(block.get(), count);
    }
    output.flush();
}

} // namespace QvPersistance
